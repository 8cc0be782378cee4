// Two servers that work in the same folders write over what each other's engine reads: its settings, and
// which projects the agent may use. Each leaves its address there, and the app comes first: a server that
// was started by itself doesn't start beside it, and ends when it starts.
import { join } from "node:path";
import { setTimeout as wait } from "node:timers/promises";
import { optionalStep } from "@ombrelay/foundation/async/optional-step";
import { readIfPresent } from "@ombrelay/foundation/files/look-up";
import { replaceFileWhole } from "@ombrelay/foundation/files/private-files";
import { isRunning } from "@ombrelay/foundation/process/is-running";
import { jsonIn, jsonText } from "@ombrelay/foundation/values/json-text";
import { fieldsOf } from "@ombrelay/foundation/values/plain-object";
import { engineServerUrl } from "../agent/environment/engine-environment.ts";
import type { ServerConfig } from "../core/config/server-config.ts";
import { runtimeStorageDir } from "../core/state/runtime-database.ts";

/** Windows takes two seconds to say that nobody listens at an address. */
const ANSWER_WAIT_MS = 4000;
const LOOK_EVERY_MS = 500;
/** Longer than a server takes to notice the app and to stop. */
const GIVE_WAY_MS = 5000;

type Note = { pid: number; url: string; isApp: boolean };

const noteOf = (config: ServerConfig) => join(runtimeStorageDir(config), "running-server.json");

async function readNote(config: ServerConfig): Promise<Note | undefined> {
  // One that can't be read must keep nobody from starting.
  const text = await readIfPresent(noteOf(config)).catch(() => undefined);
  const { pid, url, isApp } = fieldsOf(jsonIn(text));
  if (typeof pid !== "number" || typeof url !== "string") return undefined;
  return { pid, url, isApp: isApp === true };
}

/** Returns whether it could be written. */
function writeNote(config: ServerConfig, isApp: boolean): Promise<boolean> {
  const text = jsonText({ pid: process.pid, url: engineServerUrl(config), isApp });
  const write = () => replaceFileWhole(noteOf(config), text).then(() => true);
  return optionalStep("the note of the running server", write, false);
}

/** Whether another server that left the note still runs. `ownUrl` is where this one answers, if it does. */
async function isLeftByOther({ pid, url }: Note, ownUrl?: string): Promise<boolean> {
  if (pid === process.pid || url === ownUrl || !isRunning(pid)) return false;
  // Another program may have got its process id since. A server that is silent is only busy.
  const signal = AbortSignal.timeout(ANSWER_WAIT_MS);
  const answered = fetch(`${url}/health`, { signal }).then((answer) => answer.body?.cancel());
  return answered.then(
    () => true,
    () => signal.aborted,
  );
}

/** The app, or another server, that works in this one's folders. */
async function findOther(config: ServerConfig, ownUrl?: string): Promise<Note | undefined> {
  const note = await readNote(config);
  return note && (await isLeftByOther(note, ownUrl)) ? note : undefined;
}

/** For the app, which always starts. It first gives a server that was started by itself time to end. */
export async function takeFolders(config: ServerConfig): Promise<void> {
  const last = await readNote(config);
  // After an app's run, the usual case, there is nobody to ask or to wait for.
  const mustEnd = last && !last.isApp && (await isLeftByOther(last, engineServerUrl(config)));
  const isNoted = await writeNote(config, true);
  if (!mustEnd || !isNoted) return;
  console.warn(
    `[start] another server works in the app's folders (process ${last.pid}) and must end`,
  );
  const end = performance.now() + GIVE_WAY_MS;
  while (isRunning(last.pid) && performance.now() < end) await wait(LOOK_EVERY_MS);
}

/** For a server that starts by itself. Throws while the app, or another server, works in its folders. */
export async function assertFoldersAreFree(config: ServerConfig): Promise<void> {
  const other = await findOther(config);
  if (!other) return;
  throw new Error(
    `The app or another server works in ${runtimeStorageDir(config)} already (process ${other.pid}). End it first, or ${ADVICE}.`,
  );
}

const ADVICE = "set OMBRELAY_MACHINE_ROOT to another folder for this server";

/** Calls `onTaken` with the reason when the app starts in this server's folders. */
export async function holdFolders(
  config: ServerConfig,
  { signal, onTaken }: { signal: AbortSignal; onTaken(reason: string): void },
): Promise<void> {
  // Else the note may be an earlier app's.
  if (!(await writeNote(config, false))) return;
  const look = setInterval(async () => {
    const holder = await readNote(config);
    if (!holder?.isApp || signal.aborted) return;
    const folder = runtimeStorageDir(config);
    onTaken(`The app has started in ${folder}, so this server ends. To run both, ${ADVICE}.`);
  }, LOOK_EVERY_MS);
  signal.addEventListener("abort", () => clearInterval(look));
}

/** Whether the member's scheduled tasks are run by the app, or another server, in the same folders. */
export const areTasksTaken = async (config: ServerConfig): Promise<boolean> =>
  (await findOther(config, engineServerUrl(config))) !== undefined;
