// The command `ombrelay-server`.
import { runStandalone } from "./start/standalone.ts";

await runStandalone(process.argv.slice(2)).catch((error: unknown) => {
  console.error(error);
  process.exit(1);
});
