// The bench's yardstick for a bridge call: the protocol's round trip to an empty page.
import { mkdtemp, rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { startBrowser } from "../chromium/browser.ts";
import { findChromium } from "../chromium/find.ts";

/** Gives `work` a function that makes so many round trips and returns the milliseconds of one. */
export async function timeBareEvaluations<Result>(
  work: (time: (count: number) => Promise<number>) => Promise<Result>,
) {
  const profile = await mkdtemp(join(tmpdir(), "bare-chromium-"));
  const program = await findChromium();
  const browser = startBrowser({ program, profile, switches: [], debugging: false });
  try {
    const { send } = (await browser.createTarget(undefined)).session;
    await send("Runtime.runIfWaitingForDebugger");
    return await work(async (count) => {
      const start = performance.now();
      for (let done = 0; done < count; done++) await send("Runtime.evaluate", { expression: "0" });
      return (performance.now() - start) / count;
    });
  } finally {
    await browser.stop();
    await rm(profile, { recursive: true, force: true });
  }
}
