import { adapterRegistry } from "../../adapters/registry.ts";
import { runAsRendererInvoke } from "../../tasks/popular/callScope.ts";
import { answerPopularTask, followRun } from "../../tasks/popular/stream/popularTaskEvents.ts";
import { runScopedScreenTask } from "../../tasks/routines/runScopedScreenTask.ts";
import { humanAtInvoke } from "../../webApp/presence.ts";
import { handle } from "../handle.ts";

export function handleTaskRequests(): void {
  handle({
    RUN_CUA_POPULAR_TASK: ({ adapterId, taskId, params = {}, runId }, page) => {
      const options = { humanAtInvoke: humanAtInvoke(page) };
      const adapter = adapterRegistry.get(adapterId);
      const runTask = adapter.runCuaPopularTask?.bind(adapter);
      if (runTask)
        return followRun(runId, page, (id) => runAsRendererInvoke(() => runTask(taskId, params, id, options)));
      const detail = `${adapter.descriptor.displayName} doesn't support agent tasks on this version yet — update the Tarnel and try again.`;
      return { success: false, taskId, partial: false, detail };
    },
    ANSWER_POPULAR_TASK: ({ runId, choice }, page) => answerPopularTask(runId, choice, page),
    RUN_SCOPED_SCREEN_TASK: ({ adapterId, brief }, page) =>
      runScopedScreenTask(adapterRegistry.get(adapterId), brief, page),
  });
}
