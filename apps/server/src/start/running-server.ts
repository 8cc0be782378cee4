// Two servers that work in the same folders write over what each other's engine reads: its settings, and
// which projects the agent may use. Each leaves its address there, for one started by itself to find.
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

const ANSWER_WAIT_MS = 2000;

const noteIn = (folder: string) => join(folder, "running-server.json");

export async function noteRunningServer(config: ServerConfig): Promise<void> {
  const note = jsonText({ pid: process.pid, url: engineServerUrl(config) });
  const write = () => replaceFileWhole(noteIn(runtimeStorageDir(config)), note);
  await optionalStep("the note of the running server", write, undefined);
}

/** Throws while the app, or another server, works in this one's folders. */
export async function assertFoldersAreFree(config: ServerConfig): Promise<void> {
  const folder = runtimeStorageDir(config);
  const { pid, url } = fieldsOf(jsonIn(await readIfPresent(noteIn(folder))));
  if (typeof pid !== "number" || typeof url !== "string" || !isRunning(pid)) return;
  // Another program may have got its process id since.
  const signal = AbortSignal.timeout(ANSWER_WAIT_MS);
  const answer = await fetch(`${url}/health`, { signal }).catch(() => undefined);
  if (!answer) return;
  await answer.body?.cancel();
  throw new Error(
    `The app or another server works in ${folder} already (process ${pid}). End it first, or set OMBRELAY_MACHINE_ROOT to another folder for this server.`,
  );
}
