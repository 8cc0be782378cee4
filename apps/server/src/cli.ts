// The command `ombrelay-server`.
import { enableCompileCache } from "node:module";
import { serverRoots } from "@ombrelay/foundation/layout/folder-layout";

// Compiling is a large part of the start-up time, so cache everything that is loaded from here on.
enableCompileCache(serverRoots().server.compiledCodeDir);
const { runStandalone } = await import("./start/standalone.ts");

await runStandalone(process.argv.slice(2)).catch((error: unknown) => {
  console.error(error);
  process.exit(1);
});
