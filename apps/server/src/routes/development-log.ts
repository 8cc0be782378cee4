// Lets a developer follow the window's console in a file. It works without a token, since the window
// logs before it has one, and only in development mode.

import { appendFile, mkdir } from "node:fs/promises";
import { dirname } from "node:path";
import { isDevelopmentRun } from "@ombrelay/foundation/process/app-variables";
import { messageOf } from "@ombrelay/foundation/values/errors";
import { isRecord } from "@ombrelay/foundation/values/plain-object";
import { readJsonBody } from "../core/http/bodies.ts";
import { ApiError, jsonResponse } from "../core/http/errors.ts";
import { resolveDevLogPath } from "./capabilities.ts";
import type { RouteHandlers } from "./table.ts";

const refusal = (status: number, reason: string) => jsonResponse({ ok: false, reason }, status);

export const createDevelopmentLogRoutes = (): RouteHandlers => ({
  "GET /dev/log": () => {
    const path = isDevelopmentRun() ? resolveDevLogPath() : undefined;
    // A window that only probes for the log must not get a failed request in its console.
    return path ? jsonResponse({ ok: true, path }) : refusal(200, "dev_log_disabled");
  },

  "POST /dev/log": async ({ request }) => {
    if (!isDevelopmentRun()) return refusal(403, "dev_log_disabled");
    // Require JSON, since any web page may send the simple content types without a CORS preflight.
    const type = request.headers.get("content-type") ?? "";
    if (!/^\s*application\/json/i.test(type)) return refusal(400, "invalid_content_type");
    const path = resolveDevLogPath();
    if (!path) return refusal(404, "dev_log_disabled");
    try {
      const body = await readJsonBody(request);
      const entries = Array.isArray(body) ? body : [body];
      await mkdir(dirname(path), { recursive: true });
      await appendFile(path, entries.map(lineOf).join(""));
      return jsonResponse({ ok: true, count: entries.length });
    } catch (error) {
      if (error instanceof ApiError) return refusal(error.status, error.code);
      return refusal(500, messageOf(error));
    }
  },
});

function lineOf(entry: unknown): string {
  const fields = isRecord(entry) ? entry : { raw: rawTextOf(entry) };
  return `${JSON.stringify({ at: new Date().toISOString(), ...fields })}\n`;
}

function rawTextOf(value: unknown): string {
  if (typeof value === "string") return value;
  return Array.isArray(value) ? value.map(rawTextOf).join(",") : JSON.stringify(value);
}
