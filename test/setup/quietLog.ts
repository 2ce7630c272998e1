import { beforeEach } from "vitest";

/** The program's own log lines are shown only for a test that fails. */
const show = process.stderr.write.bind(process.stderr);
let said = "";

process.stderr.write = (text: string | Uint8Array) => {
  said += text;
  return true;
};

beforeEach(({ onTestFailed }) => {
  said = "";
  onTestFailed(() => void show(said));
});
