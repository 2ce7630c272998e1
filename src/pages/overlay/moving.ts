const moving = new Set<() => boolean>();
let timer: ReturnType<typeof setInterval> | undefined;

/** Paints now, then four times a second for as long as the painter answers that its words still change with time. */
export function keepCurrent(paint: () => boolean): void {
  if (paint()) moving.add(paint);
  else moving.delete(paint);
  if (moving.size > 0) timer ??= setInterval(paintAll, 250);
}

function paintAll(): void {
  for (const paint of moving) if (!paint()) moving.delete(paint);
  if (moving.size > 0) return;
  clearInterval(timer);
  timer = undefined;
}
