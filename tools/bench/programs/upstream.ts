// The upstream behind a proxy: short responses, one shared event stream, a chat's tokens, and a
// streamed model response.
import { createServer, type ServerResponse } from "node:http";
import type { AddressInfo } from "node:net";
import { setImmediate as nextTurn } from "node:timers/promises";

/**
 * With one argument, modelEvents is undefined and the loop's comparison is false at once, so a
 * model response is then only its [DONE].
 */
const [msBetweenEvents, modelEvents] = process.argv.slice(2).map(Number);
/**
 * The JSON around the text takes 11 characters, so the whole is 1024. It is plain ASCII, which
 * lets its length serve as the content-length in bytes.
 */
const ANSWER = JSON.stringify({ text: "x".repeat(1024 - 11) });
const EVENT_STREAM = { "content-type": "text/event-stream" };

const listeners = new Set<ServerResponse>();
let told = 0;
// One timer writes the same numbered event to all listeners in one pass. The number makes each
// line unique, so a reader of two streams can pair their arrivals.
setInterval(() => {
  told++;
  for (const listener of listeners) listener.write(`data: {"type":"event","number":${told}}\n\n`);
}, msBetweenEvents);

async function answerAsModel(response: ServerResponse) {
  response.writeHead(200, EVENT_STREAM);
  for (let number = 0; number < modelEvents!; number++) {
    response.write(`data: {"choices":[{"index":0,"delta":{"content":" word${number}"}}]}\n\n`);
    await nextTurn(); // each event leaves on its own
  }
  response.end("data: [DONE]\n\n");
}

async function streamTokens(response: ServerResponse, count: number) {
  response.writeHead(200, EVENT_STREAM);
  for (let number = 0; number < count; number++) {
    const properties = {
      sessionID: "ses_1",
      messageID: "msg_1",
      partID: "prt_1",
      field: "text",
      delta: ` word${number}`,
    };
    response.write(`data: ${JSON.stringify({ type: "message.part.delta", properties })}\n\n`);
    await nextTurn();
  }
  response.end();
}

const server = createServer((request, response) => {
  // Without the header this is NaN, which isn't above 0, so the request falls through to the other
  // answers. With it, path and method don't matter.
  const tokens = Number(request.headers["x-tokens"]);
  if (tokens > 0) {
    void streamTokens(response, tokens);
  } else if (request.url?.startsWith("/event")) {
    // writeHead alone sends nothing until the first write. Unflushed, a client would wait for its
    // response until the next event, up to a whole interval.
    response.writeHead(200, EVENT_STREAM).flushHeaders();
    listeners.add(response);
    response.once("close", () => listeners.delete(response));
  } else if (request.method === "POST") {
    request.resume().once("end", () => answerAsModel(response));
  } else {
    response.writeHead(200, {
      "content-type": "application/json",
      "content-length": ANSWER.length,
    });
    response.end(ANSWER);
  }
});
server.listen(0, "127.0.0.1", () => process.send?.((server.address() as AddressInfo).port));
process.once("disconnect", () => process.exit());
