// The server's log: plain lines for people, or one JSON record a line for a collector.

import { randomUUID } from "node:crypto";
import { hostname } from "node:os";
import { appVariable } from "@ombrelay/foundation/process/app-variables";
import { activeTraceContext } from "@ombrelay/telemetry";
import { SERVER_VERSION } from "../../version.ts";
import type { ServerConfig } from "../config/server-config.ts";
import type { AuthMode } from "./routing.ts";

type Level = "info" | "warn" | "error";
type Attributes = Record<string, unknown>;

/** OpenTelemetry's severity numbers. */
const LOG_LEVEL_NUMBERS = { info: 9, warn: 13, error: 17 };

export type ServerLogger = ReturnType<typeof createServerLogger>;

export function createServerLogger(config: ServerConfig, write = writeLine) {
  outliveOutput();
  const runId = appVariable("OMBRELAY_RUN_ID") ?? randomUUID().slice(0, 8);
  const host = hostname().trim();
  const resource = {
    "service.name": "brivane-plenvo-server",
    "service.version": SERVER_VERSION,
    "service.instance.id": runId,
    ...(host && { "host.name": host }),
  };
  const base = { "run.id": runId, "process.pid": process.pid };

  /** Writes one line to standard output, whatever the level. */
  function log(level: Level, message: string, attributes?: Attributes): void {
    if (config.logFormat !== "json") {
      write(message);
      return;
    }
    const record = {
      timeUnixNano: `${Date.now()}000000`,
      severityText: level.toUpperCase(),
      severityNumber: LOG_LEVEL_NUMBERS[level],
      body: message,
      attributes: { ...base, ...attributes },
      resource,
      ...activeTraceContext(),
    };
    write(JSON.stringify(record));
  }

  return {
    log,

    /** Also for the log that the member hands to support. */
    logFailure(level: "warn" | "error", message: string, attributes: Attributes): void {
      log(level, message, attributes);
      config.noteFailure?.(message, attributes);
    },

    /** Hands a record to the server's telemetry, while there is one, and to the desktop's log. */
    export(level: Level, { body, attributes }: { body: string; attributes: Attributes }): void {
      config.telemetry?.log(level, body, attributes);
      // The window shows the member the same reference.
      const { traceId: reference } = activeTraceContext() ?? {};
      config.noteFailure?.(body, { ...attributes, reference });
    },
  };
}

export type AnsweredRequest = {
  method: string;
  /** As the client sent it, without the query. */
  path: string;
  status: number;
  durationMs: number;
  auth: AuthMode;
  /** The address and the name of the service that the request was forwarded to. */
  proxyBaseUrl?: string;
  proxyService?: string;
  /** The message of an error response. */
  error?: string;
  /** The route template. */
  route?: string;
  errorType?: string;
};

/** Logs a finished request. One that failed is also exported to telemetry. */
export function logRequest(logger: ServerLogger, answered: AnsweredRequest, isWritten: boolean) {
  const { path, status, durationMs, auth, proxyBaseUrl, proxyService, error } = answered;
  const method = answered.method.toUpperCase();
  if (isWritten) {
    const proxy = proxyBaseUrl ? ` (${proxyService ?? "proxy"})` : "";
    logger.log(levelOf(status), `${method} ${path} ${status} ${durationMs}ms${proxy}`, {
      method,
      path,
      status,
      durationMs,
      auth,
      ...(proxyBaseUrl && { "proxy.base_url": proxyBaseUrl }),
      ...(proxyBaseUrl && proxyService && { "proxy.service": proxyService }),
      ...(error && { error }),
    });
  }
  // Other requests are covered by their span, and a 4xx is an expected outcome.
  if (status < 500) return;
  const { route, errorType } = answered;
  logger.export("error", {
    body: "request failed",
    attributes: { method, status, durationMs, "http.route": route, "error.type": errorType },
  });
}

const levelOf = (status: number): Level => {
  if (status >= 500) return "error";
  return status >= 400 ? "warn" : "info";
};

let isReady = false;

/** Keeps the server running when the reader of its output goes away or the log's disk is full. */
function outliveOutput(): void {
  if (isReady) return;
  isReady = true;
  // Errors of the console's own writes come here too.
  for (const output of [process.stdout, process.stderr]) output.on("error", () => {});
  process.once("exit", writeWaiting);
}

let waiting = "";

/**
 * Buffers the line. All lines of one turn of the event loop go out in one write, after the
 * requests' work.
 */
export function writeLine(line: string): void {
  if (!waiting) setImmediate(writeWaiting);
  waiting += `${line}\n`;
}

function writeWaiting(): void {
  const text = waiting;
  waiting = "";
  if (text) process.stdout.write(text);
}
