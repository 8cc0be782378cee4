// Reads what a request sends: its body, never more than a limit, and its query values.
import { readBooleanWord } from "@ombrelay/foundation/process/environment-values";
import { MIB } from "@ombrelay/foundation/values/amounts";
import { fieldsOf } from "@ombrelay/foundation/values/plain-object";
import { ApiError } from "./errors.ts";
import type { HttpRequest } from "./messages.ts";

export const REQUEST_BODY_MAX_BYTES_GENERAL = 64 * MIB;
export const REQUEST_BODY_MAX_BYTES_PROXY = 256 * MIB;
/** For the capability rail's refresh, which the engine sends as text. */
export const REQUEST_BODY_MAX_BYTES_CLOUD_MCP = 10 * MIB;

/** The body's bytes; a longer one is refused with 413 and the code given. */
export async function readBoundedBody(
  request: HttpRequest,
  maxBytes: number,
  errorCode: string,
): Promise<{ buffer: Uint8Array<ArrayBuffer> }> {
  return { buffer: Buffer.concat(await readBoundedChunks(request, maxBytes, errorCode)) };
}

/** The same in the chunks it arrived in, for a body that is too large to copy. */
export async function readBoundedChunks(
  request: HttpRequest,
  maxBytes: number,
  errorCode: string,
): Promise<Uint8Array[]> {
  const tooLarge = () => new ApiError(413, errorCode, "Request body is too large");
  const declared = Number(request.headers.get("content-length"));
  if (Number.isFinite(declared) && declared > maxBytes) throw tooLarge();
  if (!request.body) return [];

  const reader = request.body.getReader();
  const chunks: Uint8Array[] = [];
  let size = 0;
  try {
    for (;;) {
      const { done, value } = await reader.read();
      if (done) return chunks;
      size += value.byteLength;
      if (size > maxBytes) break;
      chunks.push(value);
    }
    await reader.cancel("Request body exceeds size limit").catch(() => {});
  } catch (error) {
    throw new ApiError(400, "invalid_body", "Error reading request body", undefined, {
      cause: error,
    });
  } finally {
    reader.releaseLock();
  }
  throw tooLarge();
}

/** The same request with its body here, so that it is carried out even when its sender leaves. */
export async function untilCarriedOut(
  request: HttpRequest,
  maxBytes: number,
  errorCode: string,
): Promise<HttpRequest> {
  const body = ReadableStream.from(await readBoundedChunks(request, maxBytes, errorCode));
  const { method, headers, url } = request;
  return new Request(url, { method, headers, body, duplex: "half" });
}

/** Any JSON value: the caller checks its shape. */
export async function readBoundedJsonBody(
  request: HttpRequest,
  maxBytes = REQUEST_BODY_MAX_BYTES_GENERAL,
): Promise<unknown> {
  const { buffer } = await readBoundedBody(request, maxBytes, "payload_too_large");
  return parseJsonBytes(buffer);
}

export async function readBoundedTextBody(
  request: HttpRequest,
  maxBytes = REQUEST_BODY_MAX_BYTES_GENERAL,
): Promise<string> {
  const { buffer } = await readBoundedBody(request, maxBytes, "payload_too_large");
  try {
    return strictText(buffer);
  } catch {
    throw new ApiError(400, "invalid_body", "Invalid request body encoding");
  }
}

export const readJsonBody = (request: HttpRequest): Promise<unknown> =>
  readBoundedJsonBody(request);

/** The body's fields. Any JSON value but an object reads as an empty one. */
export const readJsonObjectBody = async (request: HttpRequest) =>
  ensurePlainObject(await readJsonBody(request));

/** For a body that may be left out: whatever isn't an object counts as an empty one. */
export async function readOptionalJsonBody(request: HttpRequest): Promise<Record<string, unknown>> {
  const text = await readBoundedTextBody(request);
  return text.trim() ? ensurePlainObject(parseJsonText(text)) : {};
}

export const parseJsonText = (text: string): unknown => parsed(() => text);

export const parseJsonBytes = (bytes: Uint8Array): unknown => parsed(() => strictText(bytes));

export const ensurePlainObject = fieldsOf;

function parsed(read: () => string): unknown {
  try {
    return JSON.parse(read());
  } catch {
    throw new ApiError(400, "invalid_json", "Invalid JSON body");
  }
}

const strictText = (bytes: Uint8Array) => new TextDecoder("utf-8", { fatal: true }).decode(bytes);

const invalidQuery = (name: string, wanted: string) =>
  new ApiError(400, "invalid_query", `${name} must be ${wanted}`);

// The raw value of a query parameter is null when the parameter is absent.

export function parseOptionalBoolean(value: string | null, name: string): boolean | undefined {
  if (value === null) return undefined;
  const asked = readBooleanWord(value);
  if (asked === undefined) throw invalidQuery(name, "a boolean");
  return asked;
}

export function parseOptionalNonNegativeInteger(
  value: string | null,
  name: string,
): number | undefined {
  return parseInteger(value, 0, () => invalidQuery(name, "a non-negative integer"));
}

export function parseOptionalPositiveInteger(
  value: string | null,
  name: string,
): number | undefined {
  return parseInteger(value, 1, () => invalidQuery(name, "a positive integer"));
}

function parseInteger(value: string | null, least: number, refusal: () => Error) {
  if (value === null) return undefined;
  const number = Number.parseInt(value, 10);
  if (!(number >= least)) throw refusal();
  return number;
}
