// Keeps the app's own files out of prompts. The engine reads a prompt's files before any tool call, so
// no guard of its tools ever sees them.
import { fileURLToPath } from "node:url";
import { plenvoFolders, type Roots } from "@ombrelay/foundation/layout/folder-layout";
import { bufferOf } from "@ombrelay/foundation/values/bytes";
import { jsonIn } from "@ombrelay/foundation/values/json-text";
import { isRecord } from "@ombrelay/foundation/values/plain-object";
import { createInsideCheck } from "../../core/added-folders/inside.ts";
import { realPathNow, realPathOf } from "../../core/added-folders/real-place.ts";
import { createSecretCheck } from "../../core/added-folders/secret-files.ts";
import type { EngineRequest } from "./engine-request.ts";

const PROMPTS = ["message", "prompt_async", "command"];

/** A file URL in JSON. URL parsers ignore leading spaces, and line breaks and tabs anywhere. */
const FILE_ADDRESS = /"(?:\\[bfnrt]| )*f(?:\\[nrt])*i(?:\\[nrt])*l(?:\\[nrt])*e(?:\\[nrt])*:/i;

/** The prompt to forward: the original bytes, unless a file had to be left out. */
export async function withoutPlenvoFileParts(
  { method, segments }: EngineRequest,
  body: Uint8Array,
  findRoots: () => Roots,
): Promise<Uint8Array> {
  const [first, , action = ""] = segments;
  if (method !== "POST" || first !== "session" || !PROMPTS.includes(action)) return body;
  // Invalid UTF-8 is decoded as leniently as the engine does, or it could hide a file from this check.
  const prompt = mayNameFile(body) ? jsonIn(new TextDecoder().decode(body)) : undefined;
  if (!isRecord(prompt) || !Array.isArray(prompt["parts"])) return body;

  const roots = findRoots();
  const sent: unknown[] = prompt["parts"];
  const parts = await Promise.all(sent.map((part) => partToForward(part, roots)));
  const isWhole = parts.every((part, at) => part === sent[at]);
  return isWhole ? body : Buffer.from(JSON.stringify({ ...prompt, parts }));
}

/** A cheap search of the bytes that saves parsing most prompts. */
function mayNameFile(body: Uint8Array) {
  const bytes = bufferOf(body);
  if (bytes.includes("\\u")) return true; // any letter may be written as an escape
  return bytes.includes('"file"') && FILE_ADDRESS.test(bytes.toString("latin1"));
}

async function partToForward(part: unknown, roots: Roots): Promise<unknown> {
  if (!isRecord(part) || part["type"] !== "file" || typeof part["url"] !== "string") {
    return part;
  }
  const address = URL.parse(part["url"]);
  if (address?.protocol !== "file:") return part;
  const path = localPath(address, roots.platform);
  // For such an address the engine would refuse the whole message.
  if (path === undefined) return leftOut(`${part["url"]} is not a file on this computer`);
  if (!(await plenvoFileRefused(roots, path))) return part;
  const why = `${path} is in Brivane Plenvo's own folders`;
  console.warn(`[plenvo-folders] ${why} and was not attached`);
  return leftOut(why);
}

function localPath(address: URL, platform: NodeJS.Platform) {
  try {
    return fileURLToPath(address, { windows: platform === "win32" });
  } catch {
    return undefined;
  }
}

const leftOut = (why: string) => ({
  type: "text",
  text: `(${why}, so it was not attached.)`,
  synthetic: true,
});

/** Whether the agent may not be given the file, by the same rule as for its file tools. */
export async function plenvoFileRefused(roots: Roots, path: string): Promise<boolean> {
  const { secrets, protected: own, agentReadable } = plenvoFolders(roots);
  const target = await realPathOf(path, ".");
  const real = (places: readonly string[]) => places.map((place) => realPathNow(place, "."));
  if (createSecretCheck(real(secrets))(target)) return true;
  return createInsideCheck(real(own))(target) && !createInsideCheck(real(agentReadable))(target);
}
