import { existsSync } from "node:fs";
import { type CommandResult, Engine } from "./Engine.ts";
import { troubleAtStart } from "./trouble.ts";
import { readWishes } from "./wishes.ts";

// Called as the real engine is: python -m corvane_cua.cli <command> --flag value … One file a command.
const [dashM, module, command = "", ...rest] = process.argv.slice(2);
const file = new URL(`./commands/${command}.ts`, import.meta.url);
if (dashM !== "-m" || module !== "corvane_cua.cli" || !/^[a-z-]+$/.test(command) || !existsSync(file)) {
  process.stderr.write(`the practice's engine has no command "${command}"\n`);
  process.exit(2);
}

// Where Windows doesn't see to it, the engine itself ends soon after the program that started it.
const program = process.ppid;
setInterval(() => process.ppid === program || process.exit(3), 500).unref();

const wishes = readWishes();
await troubleAtStart(wishes);
const engine = new Engine(readFlags(rest), wishes);
const { default: run } = (await import(file.href)) as { default: (engine: Engine) => Promise<CommandResult> };
if (wishes.asks) await engine.think(`The answer is ${await engine.ask(wishes.asks)}.`);
const result = await run(engine);
engine.close();
if (wishes.trouble !== "ends without a result") process.stdout.write(`${JSON.stringify(result, null, 2)}\n`);
process.exitCode = result.success ? 0 : 1;

function readFlags(args: string[]): Record<string, string> {
  const flags: Record<string, string> = {};
  args.forEach((flag, at) => {
    if (!flag.startsWith("--")) return;
    const next = args[at + 1];
    flags[flag.slice(2)] = next === undefined || next.startsWith("--") ? "true" : next;
  });
  return flags;
}
