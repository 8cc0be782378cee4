/** The client with which plugins call the engine they run in. */
import type { Credentials } from "./request.ts";

export type CallOptions = {
  query?: Record<string, string | number | boolean | undefined>;
  body?: unknown;
  signal?: AbortSignal;
};
/**
 * `data` is the response; `error` is the error body, or the network error when there was no
 * response.
 */
type CallResult = { data?: unknown; error?: unknown; response?: Response };

export function createOwnClient(serverUrl: string, credentials: Credentials, directory: string) {
  const pair = `${credentials.username}:${credentials.password}`;
  const headers = {
    authorization: `Basic ${Buffer.from(pair).toString("base64")}`,
    "content-type": "application/json",
    "x-opencode-directory": encodeURIComponent(directory),
  };
  return {
    /** Never throws: any failure is returned as the result's `error`. */
    async call(method: string, path: string, options: CallOptions = {}): Promise<CallResult> {
      const url = new URL(path, serverUrl);
      for (const [name, value] of Object.entries(options.query ?? {})) {
        if (value !== undefined) url.searchParams.set(name, String(value));
      }
      const { body, signal } = options;
      try {
        const response = await fetch(url, { method, headers, signal, body: JSON.stringify(body) });
        const answer = await response.json();
        return response.ok ? { data: answer, response } : { error: answer, response };
      } catch (error) {
        return { error };
      }
    },
  };
}
