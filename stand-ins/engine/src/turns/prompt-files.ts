/** Takes the files of a prompt in, so that the chat keeps them as they were. */
import { readdir, readFile, stat } from "node:fs/promises";
import { basename } from "node:path";
import { fileURLToPath } from "node:url";
import { Failure, messageOf } from "../http/failure.ts";
import type { PartContent } from "../store/types.ts";
import { shownTypeOf } from "../tools/shown-types.ts";

const MAX_BYTES = 100 * 1024 * 1024;

type File = { url: string; mime?: string; filename?: string };

/** A local file becomes its bytes, a folder the names in it; any other address stays as it is. */
export async function takeFile({ url, mime, filename }: File): Promise<PartContent> {
  const kept = { type: "file" as const, url, filename };
  if (!/^\s*file:/i.test(url)) return { ...kept, mime: mime ?? typeInAddress(url) };
  try {
    const path = fileURLToPath(url.trim());
    const name = filename ?? basename(path);
    const found = await stat(path);
    if (found.isDirectory()) {
      const text = `The folder ${path} holds:\n${(await readdir(path)).sort().join("\n")}`;
      return { type: "text", text, synthetic: true };
    }
    if (!found.isFile()) throw new Error("it is no regular file");
    if (found.size > MAX_BYTES) throw new Error(`it is larger than ${MAX_BYTES} bytes`);
    const bytes = await readFile(path);
    const type = mime ?? shownTypeOf(path) ?? typeOf(bytes);
    const data = `data:${type};base64,${bytes.toString("base64")}`;
    return { ...kept, mime: type, url: data, filename: name };
  } catch (error) {
    const message = `The attached file ${url} can't be read: ${messageOf(error)}`;
    throw new Failure(400, "BadRequestError", message, { cause: error });
  }
}

const typeInAddress = (url: string) =>
  /^data:([^;,]+)/.exec(url)?.[1] ?? "application/octet-stream";

const typeOf = (bytes: Buffer) =>
  bytes.subarray(0, 8_000).includes(0) ? "application/octet-stream" : "text/plain";
