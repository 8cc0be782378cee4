// Runs one capability on the rail. Each call stands alone, without an MCP handshake.

import { BodyTooLargeError } from "@ombrelay/foundation/async/bounded-read";
import { jsonIn } from "@ombrelay/foundation/values/json-text";
import * as z from "zod";
import type { ToolResult } from "../../../agent/connectors/capability-calls.ts";
import { type McpFetch, mcpJsonRpcPost } from "../../../agent/connectors/mcp-http.ts";
import type { RailAddress } from "../../../agent/connectors/rail-address.ts";
import { ApiError } from "../../../core/http/errors.ts";
import { externalFetch } from "../../../core/http/outbound.ts";
import { patientClients } from "../../../core/http/patient.ts";

const CALL_TIMEOUT_MS = 120_000;

const railReply = z.object({
  result: z.looseObject({
    content: z.array(z.looseObject({ type: z.string(), text: z.string().optional() })),
    isError: z.boolean().optional(),
  }),
});

/** Only the call's own time limit ends it, not the HTTP client's. */
export const patientFetch: McpFetch = async (address, options) =>
  externalFetch(address, { ...options, ...(await patientClients()).forFetch });

/** Throws an ApiError when the rail gives no result, or the error of a failed request. */
export async function callRail(rail: RailAddress, name: string, body: object): Promise<ToolResult> {
  const endpoint = {
    url: rail.url,
    headers: { accept: "application/json", ...rail.headers },
    // Giving up before the rail does would report a failure while a mail may still go out.
    timeoutMs: Math.max(CALL_TIMEOUT_MS, rail.timeout ?? 0),
    fetch: patientFetch,
  };
  const params = { name: "execute_capability", arguments: { name, body } };
  const message = { jsonrpc: "2.0", id: 1, method: "tools/call", params };
  const reply = await mcpJsonRpcPost(endpoint, message).catch((error: unknown) => {
    throw error instanceof BodyTooLargeError ? unreadable() : error;
  });
  if (!reply.ok) {
    const sentence = `The organisation's connections answered ${reply.status}.`;
    throw new ApiError(502, "rail_refused", sentence, { status: reply.status });
  }
  const { data } = railReply.safeParse(jsonIn(reply.text));
  if (!data) throw unreadable();
  return data.result;
}

const unreadable = () =>
  new ApiError(
    502,
    "rail_unreadable",
    "The organisation's connections gave an answer that could not be read.",
  );
