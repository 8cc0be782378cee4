// The command `ombrelay-server`.
import { enableCompileCache } from "node:module";
import { serverRoots } from "@ombrelay/foundation/layout/folder-layout";

// Compiling takes a good part of a start. What is loaded from here on is kept compiled for the next one.
enableCompileCache(serverRoots().server.compiledCodeDir);
const { runStandalone } = await import("./start/standalone.ts");

await runStandalone(process.argv.slice(2)).catch((error: unknown) => {
  console.error(error);
  process.exit(1);
});
