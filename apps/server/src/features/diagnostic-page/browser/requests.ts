// Every request of the page but the event stream goes through here.
import { readToken } from "./stored.ts";

/** The parsed response; undefined for an empty one. */
export async function apiFetch<Answer>(
  path: string,
  options: RequestInit = {},
): Promise<Answer | undefined> {
  const token = readToken();
  const headers = new Headers(options.headers);
  // A FormData body gets no type here: the browser sets it together with the boundary that the
  // server needs to split the parts.
  if (options.body && !(options.body instanceof FormData) && !headers.has("Content-Type")) {
    headers.set("Content-Type", "application/json");
  }
  if (token) headers.set("Authorization", `Bearer ${token}`);
  const response = await fetch(path, { ...options, headers });
  const text = await response.text();
  const answer = parseJson(text);
  if (!response.ok) {
    // Object() turns undefined or null into an empty object, so any body can be taken apart. A
    // plain "Bad gateway" gives "request_failed: Bad gateway", and an empty body falls back to the
    // status text.
    const { code = "request_failed", message, details } = Object(answer);
    const error = new Error(`${code}: ${message ?? (text || response.statusText)}`);
    throw Object.assign(error, { status: response.status, code, details });
  }
  return answer as Answer;
}

export const post = <Answer = unknown>(path: string, body: unknown) =>
  apiFetch<Answer>(path, { method: "POST", body: JSON.stringify(body) });

export const remove = (path: string) => apiFetch(path, { method: "DELETE" });

/**
 * Gives undefined for text that isn't JSON, the empty text included.
 */
export function parseJson(text: string): unknown {
  try {
    return JSON.parse(text);
  } catch {
    return undefined;
  }
}
