import { win32 } from "node:path";
import type { Desktop, RunningProcess } from "../../contract.ts";
import { type Koffi, textOf } from "../koffi.ts";

type ProcessCalls = Pick<Desktop, "processes" | "processExeName" | "processPath" | "killTree" | "endWithProgram">;

const allProcesses = 0x2;
const queryLimited = 0x1000;
const terminate = 0x0001;
const setQuota = 0x0100;
const noHandle = -1;

export function processCalls(koffi: Koffi): ProcessCalls {
  const kernel32 = koffi.load("kernel32.dll");
  const processEntry = koffi.struct("PROCESSENTRY32W", {
    dwSize: "uint32",
    cntUsage: "uint32",
    th32ProcessID: "uint32",
    th32DefaultHeapID: "uintptr",
    th32ModuleID: "uint32",
    cntThreads: "uint32",
    th32ParentProcessID: "uint32",
    pcPriClassBase: "int32",
    dwFlags: "uint32",
    szExeFile: koffi.array("char16", 260, "String"),
  });
  const entryPointer = koffi.inout(koffi.pointer(processEntry));

  const CreateToolhelp32Snapshot = kernel32.func("intptr CreateToolhelp32Snapshot(uint32 flags, uint32 pid)");
  const Process32FirstW = kernel32.func("Process32FirstW", "BOOL", ["intptr", entryPointer]);
  const Process32NextW = kernel32.func("Process32NextW", "BOOL", ["intptr", entryPointer]);
  const OpenProcess = kernel32.func("intptr OpenProcess(uint32 access, BOOL inherit, uint32 pid)");
  const CloseHandle = kernel32.func("BOOL CloseHandle(intptr handle)");
  const TerminateProcess = kernel32.func("BOOL TerminateProcess(intptr process, uint32 exitCode)");
  const GetProcessTimes = kernel32.func(
    "BOOL GetProcessTimes(intptr process, _Out_ uint64 *created, _Out_ uint64 *ended, _Out_ uint64 *kernel, _Out_ uint64 *user)",
  );
  const QueryFullProcessImageNameW = kernel32.func(
    "BOOL QueryFullProcessImageNameW(intptr process, uint32 flags, void *path, _Inout_ uint32 *units)",
  );
  const CreateJobObjectW = kernel32.func("intptr CreateJobObjectW(void *security, str16 name)");
  const SetInformationJobObject = kernel32.func(
    "BOOL SetInformationJobObject(intptr job, int kind, void *information, uint32 size)",
  );
  const AssignProcessToJobObject = kernel32.func("BOOL AssignProcessToJobObject(intptr job, intptr process)");

  const path = Buffer.alloc(2 * 32_768);
  let job: number | bigint | undefined;

  function startedAt(handle: number | bigint): bigint | null {
    const created: [number | bigint] = [0];
    return GetProcessTimes(handle, created, [0], [0], [0]) ? BigInt(created[0]) : null;
  }

  function processes(): RunningProcess[] | null {
    const snapshot = CreateToolhelp32Snapshot(allProcesses, 0);
    if (Number(snapshot) === noHandle) return null;
    try {
      const found: RunningProcess[] = [];
      const entry = { dwSize: koffi.sizeof(processEntry), th32ProcessID: 0, th32ParentProcessID: 0, szExeFile: "" };
      for (let more = Process32FirstW(snapshot, entry); more; more = Process32NextW(snapshot, entry))
        found.push({ pid: entry.th32ProcessID, parentPid: entry.th32ParentProcessID, exe: entry.szExeFile });
      return found;
    } finally {
      CloseHandle(snapshot);
    }
  }

  function processPath(pid: number): string | null {
    const handle = OpenProcess(queryLimited, 0, pid);
    if (!handle) return null;
    const units: [number] = [path.length / 2];
    const known = QueryFullProcessImageNameW(handle, 0, path, units);
    CloseHandle(handle);
    return known ? textOf(path, units[0]) : null;
  }

  /** Never closed: Windows does that when this program is gone, and ends whatever is in the job. */
  function createJob(): number | bigint {
    const created = CreateJobObjectW(null, null);
    const extendedLimits = 9;
    const killOnClose = 0x2000;
    const limits = Buffer.alloc(144);
    limits.writeUInt32LE(killOnClose, 16);
    return SetInformationJobObject(created, extendedLimits, limits, limits.length) ? created : 0;
  }

  return {
    processes,
    processPath,
    processExeName(pid) {
      const whole = processPath(pid);
      if (whole !== null) return win32.basename(whole);
      // Another account's program may not be opened, but is in the list, which takes longer to read.
      return processes()?.find((running) => running.pid === pid)?.exe ?? null;
    },
    /**
     * Windows keeps no tree: a process only remembers the number of the one that started it, and numbers are used
     * again. An open handle keeps its number taken, and a child is never older than its parent. Parents end first, so
     * that they start nothing new behind our back; whatever started in between is found by looking again.
     */
    killTree(root) {
      const tree = new Map<number, { handle: number | bigint; started: bigint }>();
      const end = (pid: number, notBefore: bigint) => {
        const handle = OpenProcess(queryLimited | terminate, 0, pid);
        if (!handle) return false;
        const started = startedAt(handle);
        if (started === null || started < notBefore) {
          CloseHandle(handle);
          return false;
        }
        tree.set(pid, { handle, started });
        return TerminateProcess(handle, 1) !== 0;
      };
      try {
        const ended = end(root, 0n);
        for (let before = 0; tree.size > before; ) {
          before = tree.size;
          for (const { pid, parentPid } of processes() ?? []) {
            const parent = tree.get(parentPid);
            if (parent && !tree.has(pid)) end(pid, parent.started);
          }
        }
        return ended;
      } finally {
        for (const { handle } of tree.values()) CloseHandle(handle);
      }
    },
    endWithProgram(pid) {
      job ??= createJob();
      const handle = OpenProcess(setQuota | terminate, 0, pid);
      const tied = AssignProcessToJobObject(job, handle) !== 0;
      if (handle) CloseHandle(handle);
      return tied;
    },
  };
}
