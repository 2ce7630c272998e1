// The stand-in doesn't run under Wine. After this, a module that only asks whether it is packaged can be imported.
import { registerHooks } from "node:module";

const electron = "data:text/javascript,export const app = { isPackaged: true }";

registerHooks({
  resolve: (specifier, context, next) =>
    specifier === "electron" ? { url: electron, shortCircuit: true } : next(specifier, context),
});
