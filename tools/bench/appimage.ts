// The signature check of a downloaded AppImage runs on the thread that serves the windows.
import { mkdtemp, rm, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { monitorEventLoopDelay } from "node:perf_hooks";
import { digestOfFile } from "@ombrelay/foundation/files/digest";
import { verifyDetachedSignature } from "../../apps/desktop/shell/updater/appimage-signature.ts";
import { createSigner } from "../../apps/desktop/shell/updater/testing/signing.ts";
import type { Line } from "./lines.ts";
import { compare, timed } from "./measuring.ts";

/**
 * Measures what checking a large file's signature costs in time, memory and blocked event loop. It
 * writes a 170 MB file, signs the same bytes, and verifies once under observation; after that,
 * three rounds compare the check with a plain digest of the same file. The watched run comes first
 * and apart, so the digests add nothing to its memory or pauses. The folder is removed at the end,
 * also when a step fails.
 */
export async function measureAppImageCheck(): Promise<Line[]> {
  await using made = new AsyncDisposableStack();
  const folder = await mkdtemp(join(tmpdir(), "bench-appimage-"));
  made.defer(() => rm(folder, { recursive: true }));
  const filePath = join(folder, "app.AppImage");
  const bytes = Buffer.alloc(170_000_000, "app");
  await writeFile(filePath, bytes);
  const { publicKey: publicKeyArmored, sign } = await createSigner();
  const signed = { filePath, publicKeyArmored, signatureArmored: await sign(bytes) };

  const verify = () => verifyDetachedSignature(signed);

  // Counts from the lowest point, since the signing's garbage may be freed at any time.
  let [lowest, growth] = [process.memoryUsage.rss(), 0];
  // With readings of 300, 250 and 290 MB, the lowest is 250 and the growth 40. The timer fires
  // when the event loop is free, so a peak inside one long pause can be missed.
  const sampling = setInterval(() => {
    const now = process.memoryUsage.rss();
    lowest = Math.min(lowest, now);
    growth = Math.max(growth, now - lowest);
  }, 5);
  const pauses = monitorEventLoopDelay({ resolution: 1 });
  pauses.enable();
  // The timer is cleared on failure too, or it would keep the process alive.
  await verify().finally(() => clearInterval(sampling));
  pauses.disable();
  const { ratio, ours } = await compare(
    3,
    () => timed(verify),
    () => timed(() => digestOfFile(filePath, "sha512")),
  );

  const what = "checking the signature of an AppImage of 170 MB";
  const from = `${ours.toFixed(0)} ms`;
  return [
    { what, against: "a plain SHA-512", value: ratio, aim: { atMost: 1.5 }, from },
    { what: "its added memory", against: "", value: growth / 1e6, unit: "MB", aim: { atMost: 60 } },
    {
      what: "its longest pause",
      against: "",
      value: pauses.max / 1e6,
      unit: "ms",
      aim: { atMost: 50 },
    },
  ];
}
