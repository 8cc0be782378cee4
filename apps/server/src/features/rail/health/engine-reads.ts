// The reads of the engine that the rail's checks make, each under the probe's time limit.
import { messageOf } from "@ombrelay/foundation/values/errors";
import { fieldsOf } from "@ombrelay/foundation/values/plain-object";
import { textOf } from "@ombrelay/foundation/values/texts";
import {
  sanitizeDiagnosticText,
  sanitizeDiagnosticValue,
} from "../../../agent/connectors/diagnostic-text.ts";
import type { EngineClient, EngineResult } from "../../../core/engine-client/client.ts";
import { type EngineStage, opencodeRequestFailure } from "./engine-failures.ts";
import type { CloudMcpFailure } from "./failure.ts";
import type { EngineMcpStatus } from "./status-failures.ts";
import { engineProbeTimeoutMs } from "./tools.ts";

/**
 * The call has to pass the signal on to its request. The time limit works through that signal
 * alone.
 */
type EngineCall = (signal: AbortSignal) => Promise<EngineResult>;
/**
 * The optional undefined `failure` on the data side lets callers test `read.failure` and have the
 * type narrowed to one side or the other.
 */
type Read<Data> = { data: Data; failure?: undefined } | { failure: CloudMcpFailure };

/** When the limit passes, the result's `error` says so. */
export async function withEngineProbeTimeout(call: EngineCall): Promise<EngineResult> {
  const limitMs = engineProbeTimeoutMs();
  const limit = new AbortController();
  const timer = setTimeout(() => {
    // Aborts with an error of its own, so that the reason names the limit in place of a general
    // abort message.
    limit.abort(new Error(`OpenCode health probe timed out after ${limitMs}ms`));
  }, limitMs);
  // There is no race against the timer: this settles when the call does. Clearing the timer on
  // success and failure alike keeps a finished read from leaving one behind.
  return call(limit.signal).finally(() => clearTimeout(timer));
}

export async function readEngine(
  stage: EngineStage,
  path: string,
  call: EngineCall,
): Promise<Read<unknown>> {
  const result = await withEngineProbeTimeout(call);
  const { data } = result;
  // Only undefined means that the request failed. Null is an answer and is returned as data.
  return data === undefined ? { failure: opencodeRequestFailure(stage, path, result) } : { data };
}

/** The status of each of the engine's MCP servers, by name. */
export async function readMcpStatus(
  engine: EngineClient,
): Promise<Read<Map<string, EngineMcpStatus>>> {
  // The client's method is passed as it is and so receives the signal as its only argument.
  const read = await readEngine("engine_delivery", "/mcp", engine.mcp.status);
  if (read.failure) return read;
  const statuses = Object.entries(fieldsOf(read.data)).map(([name, reported]) => {
    const { status, error } = fieldsOf(reported);
    // A server whose status can't be read is kept as "unknown", so that it doesn't look as if the
    // engine had no such server.
    return [name, { status: textOf(status) ?? "unknown", error: textOf(error) }] as const;
  });
  return { data: new Map(statuses) };
}

/**
 * "ok" with a null version means that the engine answered without naming one.
 * `readOpencodeVersion` itself never gives "not_checked".
 */
export type CloudMcpEngineVersion = {
  actualVersion: string | null;
  probe: "ok" | "unavailable" | "not_checked";
  error?: unknown;
};

/**
 * Trouble is put into the result and doesn't become a `CloudMcpFailure`, unlike in the other
 * reads.
 */
export async function readOpencodeVersion(engine: EngineClient): Promise<CloudMcpEngineVersion> {
  const { data, error, response } = await withEngineProbeTimeout(engine.global.health);
  if (data === undefined) {
    // An engine that answered is described by its status and error. One that didn't has only the
    // error's message, such as the text of the time limit.
    const why = response ? { status: response.status, error } : messageOf(error);
    return { actualVersion: null, probe: "unavailable", error: sanitizeDiagnosticValue(why) };
  }
  const version = textOf(fieldsOf(data).version);
  return { actualVersion: version ? sanitizeDiagnosticText(version) : null, probe: "ok" };
}
