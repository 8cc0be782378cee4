// Stands in for OpenAI: what the server sends there arrives here, until the test ends.
import { once } from "node:events";
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { text } from "node:stream/consumers";
import type { TestContext } from "node:test";

type Asked = { path: string; authorization?: string; body: unknown };

/** Set `answer` to change the response; undefined means none at all, and "offline" no connection. */
export async function standInForOpenAi(t: TestContext) {
  const openAi = {
    asked: [] as Asked[],
    answer: { status: 200, body: "" } as { status: number; body: unknown } | "offline" | undefined,
    onAsked() {},
  };
  const server = createServer(async (request, response) => {
    const { url: path = "", headers } = request;
    const body = JSON.parse(await text(request));
    openAi.asked.push({ path, authorization: headers.authorization, body });
    openAi.onAsked();
    if (openAi.answer === "offline") request.socket.destroy();
    if (typeof openAi.answer !== "object") return;
    const { status, body: answer } = openAi.answer;
    response.writeHead(status).end(typeof answer === "string" ? answer : JSON.stringify(answer));
  }).listen(0, "127.0.0.1");
  await once(server, "listening");
  t.after(() => {
    server.close();
    server.closeAllConnections();
  });
  const { port } = server.address() as AddressInfo;
  const { fetch } = globalThis;
  t.mock.method(globalThis, "fetch", (address: string | URL, options?: RequestInit) =>
    fetch(String(address).replace("https://api.openai.com", `http://127.0.0.1:${port}`), options),
  );
  return openAi;
}
