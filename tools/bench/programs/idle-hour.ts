// Runs the app on an earlier run's data while an hour passes in two minutes, for the cloud, the app and
// its page alike, and sends the main thread's longest pause in that hour.
import { readFile } from "node:fs/promises";
import { setTimeout as wait } from "node:timers/promises";
import { runApp } from "../../app-tests/start-app.ts";
import { PROBE, probeApp } from "../whole-app.ts";

const CLOCK = new URL("quick-clock.mjs", import.meta.url).href;
const SETTLE_MS = 10_000;
const HOUR_MS = 120_000;

process.env["QUICK_SINCE"] = String(Date.now());
await import(CLOCK);

const [data = ""] = process.argv.slice(2);
process.once("disconnect", () => process.exit());
await using started = new AsyncDisposableStack();
const app = await runApp(started, {
  packaged: true,
  args: ["--data", data],
  env: { NODE_OPTIONS: `${PROBE} --import=${CLOCK}`, WATCH_PAUSES: "1" },
});
const environment = `const process = { env: { QUICK_SINCE: ${process.env["QUICK_SINCE"]} } };`;
await app.context.addInitScript(`{ ${environment} ${await readFile(new URL(CLOCK), "utf8")} }`);
await app.page.reload();
await app.page.getByRole("textbox", { name: "Message" }).waitFor();
await wait(SETTLE_MS);
await probeApp(app);
await wait(HOUR_MS);
const { pauseMs } = await probeApp(app);
await started.disposeAsync();
process.send?.(pauseMs);
