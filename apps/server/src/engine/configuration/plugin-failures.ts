// Records which of the member's plugins the engine couldn't download. The engine reports that once,
// in an event without a chat and usually before any window listens, so the server listens from the
// start.

import { jsonIn } from "@ombrelay/foundation/values/json-text";
import { fieldsOf } from "@ombrelay/foundation/values/plain-object";
import type { ServerConfig } from "../../core/config/server-config.ts";
import { basicCredentials, engineAddress } from "../../core/engine-client/addresses.ts";
import { eventsOf } from "../../core/engine-client/event-stream.ts";
import { loopbackFetch } from "../../core/http/outbound.ts";

/** The longest that an engine's start waits for the stream. */
const OPEN_WAIT_MS = 2000;

type StartedEngine = { url: string; username: string; password: string };

/**
 * Listens until the engine exits. Resolves when the stream is open, after a short time limit, or at
 * once when the signal aborts.
 */
export async function watchPluginInstallFailures(
  config: ServerConfig,
  { url, username, password }: StartedEngine,
  { signal, waitMs = OPEN_WAIT_MS }: { signal?: AbortSignal | undefined; waitMs?: number } = {},
): Promise<void> {
  const reasons = new Map<string, string>();
  config.pluginFailures = reasons;

  const opened = Promise.withResolvers<void>();
  const timer = setTimeout(opened.resolve, waitMs);
  signal?.addEventListener("abort", () => opened.resolve());
  async function listen() {
    const authorization = basicCredentials(username, password) ?? "";
    const headers = { authorization, accept: "text/event-stream" };
    const { body } = await loopbackFetch(engineAddress(url, "/global/event"), { headers });
    opened.resolve();
    if (!body) return;
    for await (const data of eventsOf(body)) {
      const failure = readPluginFailure(data);
      if (failure) reasons.set(failure.name, failure.reason);
    }
  }
  // The stream breaks when the engine stops. The next engine gets a new listener.
  listen().catch(() => opened.resolve());
  await opened.promise;
  clearTimeout(timer);
}

/** The failed download that an event reports; undefined for any other event. */
export function readPluginFailure(data: string): { name: string; reason: string } | undefined {
  if (!data.includes("Failed to install plugin")) return undefined;
  const payload = fieldsOf(fieldsOf(jsonIn(data)).payload);
  if (payload.type !== "session.error") return undefined;
  const { message } = fieldsOf(fieldsOf(fieldsOf(payload.properties).error).data);
  if (typeof message !== "string") return undefined;
  const said = /^Failed to install plugin (.+?)@[^@\s:]+: (.+)$/s.exec(message.trim());
  return said ? { name: said[1]!, reason: said[2]! } : undefined;
}

/** The reasons by package, of what the engine couldn't download since it started. */
export const pluginInstallFailures = (config: ServerConfig): Record<string, string> =>
  Object.fromEntries(config.pluginFailures ?? []);

/**
 * For a changed plugin list. At its next reload the engine reports again what it can't download.
 */
export const clearPluginInstallFailures = (config: ServerConfig): void =>
  config.pluginFailures?.clear();
