// The entry of the main process.
// First of all, since any other module might read a trust switch while it loads.
import "@ombrelay/foundation/build/scrub-trust-switches";
import { startShell } from "./start/start.ts";

await startShell(import.meta.dirname);
