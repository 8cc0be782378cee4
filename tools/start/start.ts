// The entry of `npm start`. The cache only serves modules that are loaded after it is switched on.
import { enableCompileCache } from "node:module";
import { COMPILE_CACHE } from "./places.ts";

enableCompileCache(COMPILE_CACHE);
await import("./command.ts");
