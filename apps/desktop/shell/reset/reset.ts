// Reset in the running app: stops what runs, deletes the app's own folders and starts the app again.
import { firstOf } from "@ombrelay/foundation/async/first-of";
import { pathKeyOf } from "@ombrelay/foundation/files/paths";
import { errorCodeOf } from "@ombrelay/foundation/values/errors";
import type { NukeError, NukeOptions, NukeReceipt } from "@ombrelay/types/desktop/reset";
import type { Language } from "@ombrelay/types/languages";
import type { Session } from "electron";
import { sanitizeDesktopBootstrapFiles } from "./bootstrap-file.ts";
import {
  type DeletionOptions,
  deletePaths,
  nukeErrorOf,
  runBlocking,
  runYielding,
} from "./deletion.ts";
import { writePendingNukeFile } from "./pending.ts";
import { type NukeInput, resolveNukePlan } from "./plan.ts";
import { writeReceiptFile } from "./receipt-file.ts";

/** What Windows reports while a scanner or another program holds a file. */
const WINDOWS_RETRY_CODES = ["EBUSY", "EPERM", "ENOTEMPTY"];
/** Lets the receipt reach the page first. */
const RELAUNCH_DELAY_MS = 100;

export type ResetNeeds = Pick<DeletionOptions, "unlink"> & {
  input: NukeInput;
  runtimeManager: { dispose(): Promise<unknown>; prepareFreshRuntime(): Promise<unknown> };
  uiControlServer: { stop(): Promise<unknown> };
  removeWindowsBrandShortcut(): unknown;
  sessionOf(partition: string): Pick<Session, "clearStorageData" | "flushStorageData">;
  readLanguage(): Language;
  /** Ends the saving of the open windows, which the quit would write into the emptied folder. */
  stopSavingWindows(): void;
  relaunch(): void;
  /** Runs the work as the last thing before this process ends. */
  atExit(work: () => void): void;
  receiptFolder?: string;
};

/** Never rejects: each failure is an entry of the receipt, and the app starts again in any case. */
export async function executeNukeFreshStart(
  needs: ResetNeeds,
  chosen: Required<NukeOptions>,
): Promise<NukeReceipt> {
  const choices = { ...chosen, language: needs.readLanguage() };
  const { manifest, pendingPath, preservePaths, platform } = resolveNukePlan({
    ...needs.input,
    ...choices,
  });
  const errors: NukeError[] = [];
  async function attempt<Result>(label: string, work: () => Result | Promise<Result>) {
    try {
      return await work();
    } catch (error) {
      errors.push(nukeErrorOf(label, error));
      return undefined;
    }
  }

  const notePending = (paths: string[]) =>
    attempt(pendingPath, () => writePendingNukeFile(pendingPath, paths, choices));

  // At a crash or a shutdown from here on, the next start finishes what the member has asked for.
  await notePending(manifest.deletePaths);
  needs.stopSavingWindows();
  for (const phase of phasesOf(needs, manifest.partitions)) {
    await attempt(phase.label, () => runWithinLimit(phase));
  }

  const bootstrap = manifest.bootstrapPath;
  const preservedBootstrap =
    choices.preserveBootstrap &&
    (await attempt(bootstrap, () => sanitizeDesktopBootstrapFiles(bootstrap))) === true;
  const spared = preservePaths.filter(
    (path) => preservedBootstrap || pathKeyOf(path, platform) !== pathKeyOf(bootstrap, platform),
  );

  const isTransient = (error: unknown) =>
    platform === "win32" && WINDOWS_RETRY_CODES.includes(errorCodeOf(error) ?? "");
  const { unlink } = needs;
  const outcome = await runYielding(
    deletePaths(manifest.deletePaths, { spared, isTransient, unlink }),
  );
  errors.push(...outcome.errors);
  await notePending(outcome.pendingRetry);

  const receipt = { ...outcome, errors, preservedBootstrap };
  // The log outlives the Reset. Without this line support would wonder where everything went.
  console.info("[nuke] the member has reset the app:", JSON.stringify({ ...choices, errors }));
  await attempt("nuke-receipt", () => writeReceiptFile(receipt, needs.receiptFolder));
  // The windows are open until the quit, and a token's refresh ends with it. What they saved would
  // make the next start take this for an older installation.
  needs.atExit(() => void runBlocking(deletePaths(manifest.deletePaths, { spared, unlink })));
  setTimeout(needs.relaunch, RELAUNCH_DELAY_MS);
  return receipt;
}

type Phase = { label: string; limitMs: number; run(): unknown };

function phasesOf(needs: ResetNeeds, partitions: string[]): Phase[] {
  const { runtimeManager, uiControlServer } = needs;
  async function clearStorage() {
    for (const session of partitions.map(needs.sessionOf)) {
      await session.clearStorageData();
      try {
        session.flushStorageData();
      } catch {
        // The files that it would write are deleted next.
      }
    }
  }
  return [
    { label: "ui-control-server", limitMs: 3000, run: uiControlServer.stop },
    { label: "runtime-dispose", limitMs: 12_000, run: runtimeManager.dispose },
    { label: "packaged-sidecar-reaper", limitMs: 16_000, run: runtimeManager.prepareFreshRuntime },
    { label: "windows-brand-shortcut", limitMs: 5000, run: needs.removeWindowsBrandShortcut },
    { label: "web-view-storage", limitMs: 8000, run: clearStorage },
  ];
}

/** A phase that passes its limit goes on, but is no longer waited for. */
async function runWithinLimit({ label, limitMs, run }: Phase) {
  await firstOf(Promise.resolve(run()), {
    ms: limitMs,
    onTimeout() {
      throw new Error(`${label} timed out after ${limitMs}ms`);
    },
  });
}
