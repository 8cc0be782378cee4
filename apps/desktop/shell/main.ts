// The entry of the main process.
// First of all, since any other module might read a trust switch while it loads.
import "@ombrelay/foundation/build/scrub-trust-switches";

// Not a static import: the bundler would move shared modules ahead of the line above.
const { startShell } = await import("./start/start.ts");
await startShell(import.meta.dirname);
