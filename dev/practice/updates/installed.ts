// Tarnel as a clinic has it: a packaged build in a folder of its own, with the engine's runtime among its resources.
import { cpSync, mkdirSync, rmSync, writeFileSync } from "node:fs";
import { dirname, join } from "node:path";
import { build, type Plugin } from "esbuild";
import { dump } from "js-yaml";
import type { BuildSettings } from "../../../src/main/base/buildSettings.ts";
import { TARNEL_VERSION } from "../../../src/main/base/texts/version.ts";
import { mainBuild } from "../../build.ts";
import { FIRST_ENGINE_VERSION, makeEngineHome, makeInterpreter } from "../engine/home.ts";
import { packageFiles } from "../engine/package.ts";
import { practiceSettings } from "../environment.ts";
import type { PracticeWebApp } from "../webApp/server.ts";
import { startedByInstaller } from "./installer.ts";
import { startUpdateServer } from "./server.ts";

const root = join(import.meta.dirname, "../../..");

export interface Installed {
  /** What the stand-in is started with. */
  appFolder: string;
  /** Laid over the rest of the practice's environment. */
  env: NodeJS.ProcessEnv;
  /** Once the program has ended: the environment in which an installer starts it again, if it quit for one. */
  startedByInstaller(): Promise<NodeJS.ProcessEnv | undefined>;
}

/** Installs the built program into this home, and gives the web app an update server; whoever stops the one stops both. */
export async function installInPractice(
  home: string,
  webApp: PracticeWebApp,
  { engineVersion = FIRST_ENGINE_VERSION } = {},
): Promise<Installed> {
  const updates = await startUpdateServer(join(home, "update-server"));
  webApp.updates.server = updates;
  webApp.engineHome = makeEngineHome(join(home, ".corvane-cua"));

  const { origin } = webApp;
  const builtWith = {
    productionOrigin: origin,
    stagingOrigin: origin,
    engineLaneOrigin: origin,
    ...updates.buildSettings,
    ...practiceSettings(webApp),
  };
  async function pack(resources: string, version: string): Promise<void> {
    rmSync(resources, { recursive: true, force: true });
    await packProgram(join(resources, "app"), version, builtWith);
    shipRuntime(join(resources, "cua-runtime"), engineVersion);
    writeFileSync(join(resources, "app-update.yml"), dump({ provider: "generic", url: builtWith.appUpdateFeedUrl }));
  }

  const folder = join(home, "Programs", "Corvane Tarnel");
  await pack(join(folder, "resources"), TARNEL_VERSION);
  updates.program.installation = { folder, pack };
  return {
    appFolder: join(folder, "resources", "app"),
    env: {
      CORVANE_CUA_HOME: undefined,
      TARNEL_TARGET_URL: undefined,
      TARNEL_BUILD_SETTINGS: undefined,
      NODE_EXTRA_CA_CERTS: updates.authorityFile,
    },
    startedByInstaller: () => startedByInstaller(folder, join(home, "Corvane Tarnel")),
  };
}

/** Only the main process knows its version and the build settings; the rest is taken from `build/` as it is. */
async function packProgram(folder: string, version: string, builtWith: Partial<BuildSettings>): Promise<void> {
  const contents = `export const TARNEL_VERSION = ${JSON.stringify(version)};`;
  const asVersion: Plugin = {
    name: "version",
    setup: (bundler) => bundler.onLoad({ filter: /src\/main\/base\/texts\/version\.ts$/ }, () => ({ contents })),
  };
  await build({ ...mainBuild(builtWith), outdir: join(folder, "build"), sourcemap: false, plugins: [asVersion] });
  for (const part of ["package.json", "build/pageApi", "build/pages"]) {
    cpSync(join(root, part), join(folder, part), { recursive: true });
  }
}

function shipRuntime(folder: string, engineVersion: string): void {
  makeInterpreter(join(folder, "python"));
  for (const [name, text] of Object.entries(packageFiles(engineVersion))) {
    const path = join(folder, "corvane-cua", "src", name);
    mkdirSync(dirname(path), { recursive: true });
    writeFileSync(path, text);
  }
}
