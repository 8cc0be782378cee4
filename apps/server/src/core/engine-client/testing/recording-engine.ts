// A fake engine that records its requests and responds as the test says.
import { createServer, type IncomingMessage, type ServerResponse } from "node:http";
import type { AddressInfo } from "node:net";
import { text } from "node:stream/consumers";
import type { TestContext } from "node:test";

type Asked = { request: string; headers: IncomingMessage["headers"]; body: string };

/** Responses by "METHOD /path": a value to send as JSON, or a function that writes the response. */
type Answers = Record<string, unknown>;

export async function startRecordingEngine(t: TestContext, answers: Answers = {}) {
  const asked: Asked[] = [];
  const server = createServer(async (incoming: IncomingMessage, response: ServerResponse) => {
    const request = `${incoming.method} ${incoming.url}`;
    asked.push({ request, headers: incoming.headers, body: await text(incoming) });
    const answer = answers[request.split("?")[0] ?? ""];
    if (typeof answer === "function") return answer(response);
    response.writeHead(answer === undefined ? 404 : 200, { "content-type": "application/json" });
    response.end(JSON.stringify(answer ?? { name: "NotFoundError", data: {} }));
  });
  await new Promise<void>((listening) => server.listen(0, "127.0.0.1", listening));
  const stop = () => {
    server.close();
    server.closeAllConnections();
  };
  t.after(stop);
  return { baseUrl: `http://127.0.0.1:${(server.address() as AddressInfo).port}`, asked, stop };
}
