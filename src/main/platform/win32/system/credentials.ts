import type { CredentialStore } from "../../contract.ts";
import type { Koffi } from "../koffi.ts";

const service = "com.omberly.corvane.tarnel";
const generic = 1;
const forThisUserOnThisComputer = 2;
const notFound = 1168;

export function windowsCredentials(koffi: Koffi): CredentialStore {
  const advapi32 = koffi.load("advapi32.dll");
  const kernel32 = koffi.load("kernel32.dll");
  const credential = koffi.struct("CREDENTIALW", {
    Flags: "uint32",
    Type: "uint32",
    TargetName: "str16",
    Comment: "str16",
    LastWritten: koffi.array("uint32", 2),
    CredentialBlobSize: "uint32",
    CredentialBlob: "void *",
    Persist: "uint32",
    AttributeCount: "uint32",
    Attributes: "void *",
    TargetAlias: "str16",
    UserName: "str16",
  });
  const CredWriteW = advapi32.func("CredWriteW", "BOOL", [koffi.pointer(credential), "uint32"]);
  const CredReadW = advapi32.func("BOOL CredReadW(str16 target, uint32 type, uint32 flags, _Out_ void **credential)");
  const CredDeleteW = advapi32.func("BOOL CredDeleteW(str16 target, uint32 type, uint32 flags)");
  const CredFree = advapi32.func("void CredFree(void *credential)");
  const GetLastError = kernel32.func("uint32 GetLastError()");

  const target = (account: string) => `${service}/${account}`;

  function refuse(action: string): never {
    throw new Error(`The Windows credential store did not ${action} the entry (error ${GetLastError()})`);
  }

  return {
    read(account) {
      const found: [unknown] = [null];
      if (!CredReadW(target(account), generic, 0, found)) {
        if (GetLastError() === notFound) return null;
        refuse("read");
      }
      try {
        const { CredentialBlob, CredentialBlobSize } = koffi.decode(found[0], credential);
        if (CredentialBlobSize === 0) return "";
        return Buffer.from(koffi.decode(CredentialBlob, "uint8", CredentialBlobSize)).toString("utf8");
      } finally {
        CredFree(found[0]);
      }
    },
    write(account, secret) {
      const blob = Buffer.from(secret, "utf8");
      const written = CredWriteW(
        {
          Flags: 0,
          Type: generic,
          TargetName: target(account),
          Comment: null,
          LastWritten: [0, 0],
          CredentialBlobSize: blob.length,
          CredentialBlob: blob,
          Persist: forThisUserOnThisComputer,
          AttributeCount: 0,
          Attributes: null,
          TargetAlias: null,
          UserName: account,
        },
        0,
      );
      if (!written) refuse("keep");
    },
    delete(account) {
      if (CredDeleteW(target(account), generic, 0)) return true;
      if (GetLastError() === notFound) return false;
      return refuse("delete");
    },
  };
}
