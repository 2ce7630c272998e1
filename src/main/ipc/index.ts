import { handleAdapterRequests } from "./adapters.ts";
import { handleAskAnythingRequests } from "./askAnything.ts";
import { handleAutomationRequests } from "./automation.ts";
import { handleCardRequests } from "./cards.ts";
import { handleDirectDbRequests } from "./directDb.ts";
import { handleDoctorRequests } from "./doctor.ts";
import { handleFleetRequests } from "./fleet.ts";
import { handleLearningRequests } from "./learning.ts";
import { handlePreferenceRequests } from "./preferences.ts";
import { handleProgramRequests } from "./program.ts";
import { handleReceiptRequests } from "./receipts.ts";
import { handleRoomRequests } from "./room.ts";
import { handleTaskRequests } from "./tasks.ts";
import { handleUpdateRequests } from "./updates.ts";
import { handleWatchtowerRequests } from "./watchtower.ts";

/** Gives every request of the channel table its handler. Called once, before the first page. */
export function registerIpcHandlers(): void {
  handleProgramRequests();
  handleAdapterRequests();
  handleDirectDbRequests();
  handleAutomationRequests();
  handleTaskRequests();
  handleCardRequests();
  handleAskAnythingRequests();
  handleDoctorRequests();
  handleWatchtowerRequests();
  handlePreferenceRequests();
  handleFleetRequests();
  handleLearningRequests();
  handleReceiptRequests();
  handleUpdateRequests();
  handleRoomRequests();
}
