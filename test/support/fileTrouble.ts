import { lstatSync, mkdirSync, renameSync, rmSync, symlinkSync } from "node:fs";
import { expect } from "vitest";

/**
 * For the length of `meanwhile` the file is there and can't be read, also by root, though it could be replaced.
 * Fails when it was.
 */
export function whileUnreadable(path: string, meanwhile: () => void): void {
  renameSync(path, `${path}.held`);
  symlinkSync(path, path);
  meanwhile();
  expect(lstatSync(path).isSymbolicLink(), `${path} was written over`).toBe(true);
  renameSync(`${path}.held`, path);
}

/** For the length of `meanwhile` the file can be read, but its draft can't be made. */
export function whileUnwritable(path: string, meanwhile: () => void): void {
  mkdirSync(`${path}.tmp`);
  meanwhile();
  rmSync(`${path}.tmp`, { recursive: true });
}
