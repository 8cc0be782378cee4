// Two servers that work in the same folders write over what each other's engine reads: its settings, and
// which projects the agent may use. So each leaves its address there, and one that is started by itself
// doesn't start beside another. The app always starts.
import { join } from "node:path";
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

const noteOf = (config: ServerConfig) => join(runtimeStorageDir(config), "running-server.json");

export async function noteRunningServer(config: ServerConfig): Promise<void> {
  const text = jsonText({ pid: process.pid, url: engineServerUrl(config) });
  const write = () => replaceFileWhole(noteOf(config), text);
  await optionalStep("the note of the running server", write, undefined);
}

/** For a server that starts by itself. Throws while the app, or another server, works in its folders. */
export async function assertFoldersAreFree(config: ServerConfig): Promise<void> {
  const other = await findOther(config);
  if (other === undefined) return;
  throw new Error(
    `The app or another server works in ${runtimeStorageDir(config)} already (process ${other}). End it first, or set OMBRELAY_MACHINE_ROOT to another folder for this server.`,
  );
}

/** Whether the member's scheduled tasks are run by the app, or another server, in the same folders. */
export const areTasksTaken = async (config: ServerConfig): Promise<boolean> =>
  (await findOther(config, engineServerUrl(config))) !== undefined;

/** The process of the app, or another server, that works in this one's folders. `ownUrl` is where this one answers, if it does. */
async function findOther(config: ServerConfig, ownUrl?: string): Promise<number | undefined> {
  // A note that can't be read must keep nobody from starting.
  const text = await readIfPresent(noteOf(config)).catch(() => undefined);
  const { pid, url } = fieldsOf(jsonIn(text));
  if (typeof pid !== "number" || typeof url !== "string") return undefined;
  if (pid === process.pid || url === ownUrl || !isRunning(pid)) return undefined;
  // Another program may have got its process id since. A server that is silent is only busy.
  const signal = AbortSignal.timeout(ANSWER_WAIT_MS);
  const answered = fetch(`${url}/health`, { signal }).then((answer) => answer.body?.cancel());
  const isThere = await answered.then(
    () => true,
    () => signal.aborted,
  );
  return isThere ? pid : undefined;
}
