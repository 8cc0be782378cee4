// Parses an upload's multipart form. The platform's parser needs seven times the file's size in
// memory and holds the thread meanwhile; here the file stays in the chunks it arrived in.
import { pipeline } from "node:stream/promises";
import { setImmediate as nextTurn } from "node:timers/promises";
import { Busboy } from "@fastify/busboy";
import { readBoundedChunks } from "../../core/http/bodies.ts";
import { ApiError, invalidPayload } from "../../core/http/errors.ts";
import type { HttpRequest } from "../../core/http/messages.ts";

export type UploadedFile = { name: string; mime: string; chunks: Buffer[]; size: number };

/** The first field of each name counts, as in the platform's `FormData`. */
export async function readUploadForm(request: HttpRequest, maxBytes: number) {
  const contentType = request.headers.get("content-type") ?? "";
  if (!contentType.toLowerCase().includes("multipart/form-data")) {
    throw invalidPayload("Expected multipart/form-data");
  }
  const body = await readBoundedChunks(request, maxBytes, "file_too_large");
  const fields = await parseForm(contentType, body);
  const [file, path] = [fields.get("file"), fields.get("path")];
  if (typeof file !== "object") {
    throw new ApiError(400, "file_required", "Form field 'file' is required");
  }
  return { file, path: typeof path === "string" ? path : undefined };
}

async function parseForm(contentType: string, body: readonly Uint8Array[]) {
  const fields = new Map<string, string | UploadedFile>();
  const keep = (field: string, value: string | UploadedFile) =>
    fields.has(field) || fields.set(field, value);
  const parser = new Busboy({
    headers: { "content-type": contentType },
    preservePath: true,
    isPartAFile: (_field, _type, name) => name !== undefined,
  });
  parser.on("field", keep);
  parser.on("file", (field, stream, name, _encoding, mime) => {
    const file: UploadedFile = { name: unescaped(name), mime, chunks: [], size: 0 };
    keep(field, file);
    stream.on("error", (error) => parser.destroy(error));
    stream.on("data", (chunk: Buffer) => {
      file.chunks.push(chunk);
      file.size += chunk.length;
    });
  });
  await pipeline(async function* () {
    for (const chunk of body) {
      yield chunk;
      // All of the body is here already, so nothing else would let other requests run.
      await nextTurn();
    }
  }, parser);
  return fields;
}

/** Browsers escape these three characters in a file's name, and no others. */
const unescaped = (name: string) => name.replace(/%(?:22|0d|0a)/gi, decodeURIComponent);
