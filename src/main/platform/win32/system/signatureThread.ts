/**
 * Asks Windows who signed a file, on a thread of its own: it reads the whole installer, and may go to the network for
 * a root certificate.
 */
import { once } from "node:events";
import type { MessagePort, Worker } from "node:worker_threads";
import { log, messageOf } from "../../../base/log.ts";
import { withTimeout } from "../../../base/time/timing.ts";
import type { SignatureReport } from "../../contract.ts";
import { type Koffi, startKoffiThread } from "../koffi.ts";

const SIGNATURE_TIMEOUT_MS = 60_000;

/** By WinVerifyTrust's answer. */
const STATUSES = new Map([
  [0, "Valid"],
  [0x800b0100, "NotSigned"],
  [0x80096010, "HashMismatch"],
  [0x800b0109, "NotTrusted"],
  [0x800b010a, "NotTrusted"],
  [0x800b0111, "NotTrusted"],
]);

/** Among a chain's faults: a forged link, a root that nobody trusts, no root at all. */
const UNTRUSTED_CHAIN = 0x8 | 0x20 | 0x10000;

interface Findings {
  answer: number;
  /** Null when Windows built no chain. */
  chainFaults: number | null;
  subject: string;
  productVersion: string;
}

export async function signatureReport(path: string): Promise<SignatureReport | null> {
  let thread: Worker | undefined;
  try {
    thread = startKoffiThread(examineFile);
    thread.postMessage(path);
    const [findings] = await withTimeout(once(thread, "message"), SIGNATURE_TIMEOUT_MS, "Windows did not answer");
    return reportOf(findings);
  } catch (error) {
    log("platform", `a signature was not checked: ${messageOf(error)}`);
    void thread?.terminate();
    return null;
  }
}

/** WinVerifyTrust's yes is not enough: there are systems on which it says so of any root. */
function reportOf({ answer, chainFaults, subject, productVersion }: Findings): SignatureReport {
  const trusted = chainFaults !== null && (chainFaults & UNTRUSTED_CHAIN) === 0;
  const status = answer === 0 && !trusted ? "NotTrusted" : (STATUSES.get(answer) ?? "UnknownError");
  return { status, subject, productVersion };
}

/** Runs on the other thread, which ends after its one answer: it may use only its parameters. */
function examineFile(koffi: Koffi, mainThread: MessagePort): void {
  const wintrust = koffi.load("wintrust.dll");
  const crypt32 = koffi.load("crypt32.dll");
  const version = koffi.load("version.dll");
  const fileToVerify = koffi.struct({ size: "uint32", path: "void *", handle: "intptr", knownSubject: "void *" });
  const trustRequest = koffi.struct({
    size: "uint32",
    policyData: "void *",
    clientData: "void *",
    dialogs: "uint32",
    revocationChecks: "uint32",
    kind: "uint32",
    file: "void *",
    action: "uint32",
    state: "void *",
    url: "void *",
    flags: "uint32",
    context: "uint32",
    signatureSettings: "void *",
  });
  const WinVerifyTrust = wintrust.func("uint32 WinVerifyTrust(intptr window, void *check, void *request)");
  const providerOf = wintrust.func("void *WTHelperProvDataFromStateData(void *state)");
  const signerOf = wintrust.func("void *WTHelperGetProvSignerFromChain(void *provider, uint32, int32, uint32)");
  const certificateOf = wintrust.func("void *WTHelperGetProvCertFromChain(void *signer, uint32 index)");
  const CertNameToStrW = crypt32.func(
    "uint32 CertNameToStrW(uint32 encoding, void *name, uint32 form, void *text, uint32 units)",
  );
  const GetFileVersionInfoSizeW = version.func("uint32 GetFileVersionInfoSizeW(str16 path, void *unused)");
  const GetFileVersionInfoW = version.func("int32 GetFileVersionInfoW(str16 path, uint32, uint32 size, void *block)");
  const VerQueryValueW = version.func(
    "int32 VerQueryValueW(void *block, str16 name, _Out_ void **value, _Out_ uint32 *length)",
  );

  /** In bytes from the start of Windows' 64-bit records, of which only these fields are read. */
  const offsetOf = { signerChain: 56, chainFaults: 4, certificateContext: 8, contextInfo: 24, infoSubject: 80 };

  mainThread.once("message", (path: string) => {
    mainThread.postMessage({ ...verify(path), productVersion: productVersionOf(path) } satisfies Findings);
  });

  function verify(path: string): Omit<Findings, "productVersion"> {
    const authenticode = Buffer.from("6bc5aa0044cdd0118cc200c04fc295ee", "hex");
    const [nobodyToAsk, noDialogs, aFile, noRevocationCheck, begin, close] = [-1, 2, 1, 0x10, 1, 2];
    // Windows holds on to all three until the request is closed, so they can't be arguments, which last for one call.
    const name = inMemory(koffi.array("char16", path.length + 1, "String"), path);
    const file = inMemory(fileToVerify, { size: koffi.sizeof(fileToVerify), path: name });
    const request = inMemory(trustRequest, {
      size: koffi.sizeof(trustRequest),
      dialogs: noDialogs,
      kind: aFile,
      file,
      action: begin,
      flags: noRevocationCheck,
    });
    const answer = WinVerifyTrust(nobodyToAsk, authenticode, request);
    try {
      const { state } = koffi.decode(request, trustRequest);
      const provider = state && providerOf(state);
      const signer = provider && signerOf(provider, 0, 0, 0);
      const chain = signer && koffi.decode(signer, offsetOf.signerChain, "void *");
      const certificate = signer && certificateOf(signer, 0);
      return {
        answer,
        chainFaults: chain ? koffi.decode(chain, offsetOf.chainFaults, "uint32") : null,
        subject: certificate ? subjectOf(certificate) : "",
      };
    } finally {
      // Until then Windows keeps the file open.
      koffi.encode(request, koffi.offsetof(trustRequest, "action"), "uint32", close);
      WinVerifyTrust(nobodyToAsk, authenticode, request);
      for (const memory of [request, file, name]) koffi.free(memory);
    }
  }

  function inMemory(type: ReturnType<Koffi["struct"]>, value: unknown): bigint {
    const memory = koffi.alloc(type, 1);
    koffi.encode(memory, type, value);
    return memory;
  }

  function subjectOf(certificate: bigint): string {
    const context = koffi.decode(certificate, offsetOf.certificateContext, "void *");
    const info: bigint = koffi.decode(context, offsetOf.contextInfo, "void *");
    const [x509, commonNameFirst] = [1, 0x02000003];
    const text = Buffer.alloc(2 * 4096);
    const units = CertNameToStrW(x509, info + BigInt(offsetOf.infoSubject), commonNameFirst, text, text.length / 2);
    return text.toString("utf16le", 0, (units - 1) * 2);
  }

  function productVersionOf(path: string): string {
    const block = Buffer.alloc(GetFileVersionInfoSizeW(path, null));
    if (block.length === 0 || !GetFileVersionInfoW(path, 0, block.length, block)) return "";
    const find = (name: string): bigint | null => {
      const [value, length] = [[null], [0]];
      return VerQueryValueW(block, name, value, length) && length[0] ? (value[0] ?? null) : null;
    };
    // The texts stand under a language and a code page. Some files name another pair than they use, or none.
    const named = find("\\VarFileInfo\\Translation");
    const pair = named ? [0, 2].map((at) => koffi.decode(named, at, "uint16").toString(16).padStart(4, "0")) : [];
    for (const table of [pair.join(""), "040904b0", "040904e4"]) {
      const text = find(`\\StringFileInfo\\${table}\\ProductVersion`);
      if (text) return koffi.decode.string16(text);
    }
    return "";
  }
}
