/*
 * Runs openssl twice in the given folder: first for a self-signed authority, then for a server
 * certificate which that authority signs, so the second call needs the files of the first. The
 * server's key and certificate are returned as bytes, the authority's certificate as a path.
 */
import { execFile } from "node:child_process";
import { mkdirSync, readFileSync, rmSync } from "node:fs";
import { join } from "node:path";
import { promisify } from "node:util";

/** A certificate for this computer, from an authority that is made for it and can sign nothing else afterwards. */
export async function makeCertificate(folder: string): Promise<{ key: Buffer; cert: Buffer; authorityFile: string }> {
  mkdirSync(folder, { recursive: true });
  const issue = (name: string, options: string) => {
    const newKey = `-newkey ec -pkeyopt ec_paramgen_curve:P-256 -noenc -keyout ${name}.key`;
    const words = `req -x509 -days 30 ${newKey} -out ${name}.pem -subj /CN=practice-${name} ${options}`;
    // The words are split at single spaces, so no name or option may contain one.
    return promisify(execFile)("openssl", words.split(" "), { cwd: folder, timeout: 30_000 });
  };
  await issue("authority", "-addext keyUsage=keyCertSign");
  await issue(
    "server",
    "-CA authority.pem -CAkey authority.key -addext basicConstraints=CA:FALSE -addext subjectAltName=DNS:localhost,IP:127.0.0.1",
  );
  const key = readFileSync(join(folder, "server.key"));
  for (const name of ["authority.key", "server.key"]) rmSync(join(folder, name));
  return { key, cert: readFileSync(join(folder, "server.pem")), authorityFile: join(folder, "authority.pem") };
}
