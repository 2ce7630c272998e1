import { randomBytes } from "node:crypto";
import { existsSync, readdirSync } from "node:fs";
import { homedir } from "node:os";
import { join } from "node:path";
import { type Call, readFlags } from "./call.ts";
import { type CommandResult, Engine } from "./Engine.ts";
import { importPackage, sayVersion } from "./package.ts";
import { keepEvidence } from "./traces/evidence.ts";
import { troubleAtStart } from "./trouble.ts";
import { readWishes, takeWishesForNextRun } from "./wishes.ts";

interface Command {
  call: Call;
  default(engine: Engine): Promise<CommandResult>;
}

// Called as the real engine is: python -m corvane_cua.cli <command> --flag value … One file a command,
// in any folder of commands/.
const [dashM, module, name = "", ...rest] = process.argv.slice(2);
importPackage();
// The program's probe of the runtime asks for no more.
if (dashM === "-c") process.exit(0);

const commands = new URL("./commands/", import.meta.url);
const file = readdirSync(commands)
  .map((folder) => new URL(`${folder}/${name}.ts`, commands))
  .find((candidate) => /^[a-z-]+$/.test(name) && existsSync(candidate));
if (dashM !== "-m" || module !== "corvane_cua.cli" || !file) {
  refuse(`the practice's engine has no command "${name}"`);
}

process.env.CORVANE_CUA_HOME ||= join(homedir(), ".corvane-cua");

// Where Windows doesn't see to it, the engine itself ends soon after the program that started it. That may have gone
// before the engine comes to this line, and has then left it to the first process.
const program = process.ppid;
setInterval(() => (process.ppid === program && program !== 1) || process.exit(3), 500).unref();

const { call, default: run } = (await import(file.href)) as Command;
const given = readFlags(call, rest);
if ("error" in given) refuse(`${name}: error: ${given.error}`);

const wishes = call.isCamera
  ? { camera: readWishes().camera }
  : { ...readWishes(), ...(call.onScreen && takeWishesForNextRun()) };
sayVersion(`begins ${name}`);
await troubleAtStart(wishes);
const engine = new Engine(given, wishes);
if (wishes.asksFirst) engine.tell("ask-user", wishes.asksFirst);
if (wishes.asks) await engine.think(`The answer is ${await engine.ask(wishes.asks)}.`);
if (wishes.recordingBytes) keepEvidence("recording.bin", randomBytes(wishes.recordingBytes));
const result = { ...(await run(engine)), ...wishes.addsToResult };
if (wishes.says) engine.say(wishes.says);
engine.close();
sayVersion(`ends ${name}`);
const printed = JSON.stringify(result, null, call.resultOnOneLine ? 0 : 2);
if (wishes.trouble !== "ends without a result") process.stdout.write(`${printed}\n`);
if (wishes.trouble === "hangs after its result") {
  engine.say("[practice] hanging");
  setInterval(() => {}, 60_000);
}
process.exitCode = wishes.exitCode ?? (result.success ? 0 : 1);

function refuse(reason: string): never {
  process.stderr.write(`${reason}\n`);
  process.exit(2);
}
