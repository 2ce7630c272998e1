import { handleAdapterRequests } from "./clinic/adapters.ts";
import { handleAskAnythingRequests } from "./clinic/askAnything.ts";
import { handleAutomationRequests } from "./clinic/automation.ts";
import { handleCardRequests } from "./clinic/cards.ts";
import { handleDirectDbRequests } from "./clinic/directDb.ts";
import { handleLearningRequests } from "./clinic/learning.ts";
import { handlePreferenceRequests } from "./clinic/preferences.ts";
import { handleReceiptRequests } from "./clinic/receipts.ts";
import { handleRoomRequests } from "./clinic/roomListener.ts";
import { handleTaskRequests } from "./clinic/tasks.ts";
import { handleProgramRequests } from "./program.ts";
import { handleDoctorRequests } from "./upkeep/doctor.ts";
import { handleFleetRequests } from "./upkeep/fleet.ts";
import { handleUpdateRequests } from "./upkeep/updates.ts";
import { handleWatchtowerRequests } from "./upkeep/watchtower.ts";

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
