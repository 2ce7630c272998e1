/** A task's parameters as a page, an assistant or an adapter gave them: every value may be of any type. */
export type TaskParams = Record<string, unknown>;

/** A text that isn't blank, or a number as text. Anything else counts as not given. */
export function paramStr(value: unknown): string | undefined {
  if (typeof value === "number") return Number.isFinite(value) ? String(value) : undefined;
  return (typeof value === "string" && value.trim()) || undefined;
}

/** As much of a free task's goal as the engine gets. */
export function goalForEngine({ goal }: TaskParams): string | undefined {
  return paramStr(goal)?.slice(0, 600);
}

export function without(params: TaskParams, ...keys: string[]): TaskParams {
  return Object.fromEntries(Object.entries(params).filter(([key]) => !keys.includes(key)));
}
