// The engine is strict about how it is called, so that an argument that gets lost or misspelt on the way fails a test.

/** How one command is called. Names stand without their dashes. */
export interface Call {
  /** Flags with a value, without which it doesn't start. */
  needs?: string[];
  /** Flags with a value that may be left out. */
  takes?: string[];
  /** Flags with a value that may come several times; each value is a line. */
  repeats?: string[];
  /** Flags without a value; one that is given reads "true". */
  switches?: string[];
  /** How many words may stand among the flags, such as the name of a verb. */
  words?: number;
  /** It works the practice software's windows, and so is "the next run" that a wish can be made for. */
  onScreen?: boolean;
  /** Its caller reads the last line alone. */
  resultOnOneLine?: boolean;
  /** It runs beside the runs, and what is wished for them is not meant for it. */
  isCamera?: boolean;
}

export interface Given {
  flags: Record<string, string>;
  words: string[];
}

export function readFlags(call: Call, args: string[]): Given | { error: string } {
  const { needs = [], takes = [], repeats = [], switches = [] } = call;
  const given: Given = { flags: {}, words: [] };
  const rest = [...args];
  for (let argument = rest.shift(); argument !== undefined; argument = rest.shift()) {
    const [, name, joinedValue] = /^--([^=]+)(?:=(.*))?$/s.exec(argument) ?? [];
    if (name === undefined) given.words.push(argument);
    else if (switches.includes(name)) given.flags[name] = "true";
    else if (![...needs, ...takes, ...repeats].includes(name)) return { error: `unrecognized arguments: ${argument}` };
    else {
      const value = joinedValue ?? (isTakenForFlag(rest[0]) ? undefined : rest.shift());
      if (value === undefined) return { error: `argument --${name}: expected one argument` };
      given.flags[name] = repeats.includes(name) && name in given.flags ? `${given.flags[name]}\n${value}` : value;
    }
  }
  const surplus = given.words.slice(call.words ?? 0);
  if (surplus.length > 0) return { error: `unrecognized arguments: ${surplus.join(" ")}` };
  const missing = needs.filter((name) => !(name in given.flags));
  return missing.length > 0 ? { error: `the following arguments are required: --${missing.join(", --")}` } : given;
}

/** As by Python's argparse: what begins with a dash is no value, unless it is a number or has a blank. "-h" asks for help. */
function isTakenForFlag(word = ""): boolean {
  return /^-h|^-(?!\d*\.?\d+$)[^ ]+$/.test(word);
}
