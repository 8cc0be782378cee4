import { fieldsOf } from "@ombrelay/foundation/values/plain-object";
import { externalFetch, loopbackFetch } from "../../core/http/outbound.ts";
import {
  ANSWER_MAX_LENGTH,
  ANSWER_TIMEOUT_MS,
  answerTooLong,
  INITIALIZE,
  INITIALIZED,
  LIST_TOOLS,
} from "./mcp-messages.ts";

/** Returns a remote MCP server's response to the request for its tools. */
export async function askRemoteServer(entry: Record<string, unknown>): Promise<unknown> {
  const address = new URL(typeof entry.url === "string" ? entry.url : "");
  const request = ["127.0.0.1", "localhost"].includes(address.hostname)
    ? loopbackFetch
    : externalFetch;
  const own = Object.entries(fieldsOf(entry.headers)).filter(
    (header): header is [string, string] => typeof header[1] === "string",
  );

  const post = async (message: object, session?: string | null) => {
    const response = await request(address, {
      method: "POST",
      headers: {
        accept: "application/json, text/event-stream",
        "content-type": "application/json",
        ...Object.fromEntries(own),
        ...(session && { "mcp-session-id": session }),
      },
      body: JSON.stringify(message),
      signal: AbortSignal.timeout(ANSWER_TIMEOUT_MS),
    });
    if (response.ok) return { headers: response.headers, text: await textOf(response) };
    await response.body?.cancel();
    throw new Error(`The server answered ${response.status}.`);
  };

  const first = await post(INITIALIZE);
  messageOf(first); // stop here if the server doesn't speak MCP
  const session = first.headers.get("mcp-session-id");
  await post(INITIALIZED, session);
  return messageOf(await post(LIST_TOOLS, session));
}

async function textOf({ body }: Response): Promise<string> {
  const decoder = new TextDecoder();
  let text = "";
  for await (const bytes of body ?? []) {
    text += decoder.decode(bytes, { stream: true });
    if (text.length > ANSWER_MAX_LENGTH) throw answerTooLong();
  }
  return text + decoder.decode();
}

/** The JSON-RPC message in a response; the last one if the response is an event stream. */
function messageOf({ headers, text }: { headers: Headers; text: string }): unknown {
  if (!headers.get("content-type")?.includes("text/event-stream")) return JSON.parse(text);
  const last = text.split("\n").findLast((line) => line.startsWith("data:"));
  return last ? JSON.parse(last.slice("data:".length)) : null;
}
