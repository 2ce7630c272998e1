import { OUTSIDE_VARIABLES } from "../../dev/practice/environment.ts";

// A test that wants a key or an address gives its own.
for (const name of OUTSIDE_VARIABLES) delete process.env[name];
