import { registerHooks } from "node:module";

const standIn = import.meta.resolve("./electron.ts");

/** Whoever asks for Electron gets the stand-in, also a dependency that was written as CommonJS. */
registerHooks({
  resolve(specifier, context, next) {
    const wantsElectron = specifier === "electron" || specifier.endsWith("/node_modules/electron/index.js");
    return wantsElectron ? { url: standIn, shortCircuit: true } : next(specifier, context);
  },
});
