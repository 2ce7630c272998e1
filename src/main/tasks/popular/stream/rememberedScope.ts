// A person says once which columns of the schedule are theirs, and isn't asked again.
import { getSettings, saveSettings } from "../../../base/settings.ts";
import { paramStr, type TaskParams } from "../commandLine/params.ts";

interface ScopedTask {
  pmsId: string;
  taskId: string;
}

export function rememberScope({ pmsId, taskId }: ScopedTask, scope: string): void {
  saveSettings({ taskScopes: { ...getSettings().taskScopes, [`${pmsId}:${taskId}`]: scope } });
}

export function withRememberedScope({ pmsId, taskId }: ScopedTask, params: TaskParams): TaskParams {
  if (taskId !== "sync-calendar" || paramStr(params.scope)) return params;
  return { ...params, scope: getSettings().taskScopes?.[`${pmsId}:${taskId}`] };
}
