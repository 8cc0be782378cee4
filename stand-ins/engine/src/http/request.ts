/** Reads a request the way the engine's callers write theirs. */
import { createHash, timingSafeEqual } from "node:crypto";
import type { IncomingMessage } from "node:http";
import { resolve } from "node:path";
import { Failure } from "./failure.ts";

export type Credentials = { username: string; password: string };

/** A path is decoded before it is split, and ends at a written ";". */
export function segmentsOf(path: string) {
  return decoded(path.split(";", 1)[0] ?? "")
    .split("/")
    .filter((segment) => segment !== "");
}

/** The folder that a request is about. The query takes precedence over the header. */
export function folderOf(url: URL, headers: IncomingMessage["headers"]) {
  const header = headers["x-opencode-directory"];
  const folder =
    // Callers encode this one once more than a query needs.
    decoded(url.searchParams.get("directory") ?? "") ||
    url.searchParams.get("location[directory]") ||
    decoded(typeof header === "string" ? header : "");
  return folder ? resolve(folder) : undefined;
}

export function isAuthorized(headers: IncomingMessage["headers"], known: Credentials) {
  const digest = (text: string) => createHash("sha256").update(text).digest();
  const [scheme = "", given = ""] = (headers.authorization ?? "").split(" ", 2);
  const pair = Buffer.from(given, "base64").toString();
  const isSame = timingSafeEqual(digest(pair), digest(`${known.username}:${known.password}`));
  return isSame && scheme.toLowerCase() === "basic";
}

/** The body as a JSON object; none counts as an empty one. */
export async function readBody(request: IncomingMessage): Promise<Record<string, unknown>> {
  const chunks: Buffer[] = [];
  for await (const chunk of request) chunks.push(chunk);
  const text = Buffer.concat(chunks).toString();
  if (text.trim() === "") return {};
  try {
    const body = JSON.parse(text);
    if (typeof body === "object" && body && !Array.isArray(body)) return body;
  } catch (error) {
    throw new Failure(400, "BadRequestError", "The body is no JSON.", { cause: error });
  }
  throw new Failure(400, "BadRequestError", "The body must be a JSON object.");
}

function decoded(text: string) {
  try {
    return decodeURIComponent(text);
  } catch {
    return text;
  }
}
