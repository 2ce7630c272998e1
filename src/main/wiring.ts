/** Every question that a room asks upwards, and who answers it. */
export function connectRooms(): void {}
