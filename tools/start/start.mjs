// The entry of `npm start`. The cache only serves modules that are loaded after it is switched on.
// This file is JavaScript and imports no other: one uncached TypeScript file would load the compiler.
import { enableCompileCache } from "node:module";
import { join } from "node:path";

// The folder that `environment.ts` gives to the app too.
enableCompileCache(join(import.meta.dirname, "../../node_modules/.cache/compiled"));
await import("./command.ts");
