// An engine whose chats are done as soon as they are prompted.
import { createServer, type ServerResponse } from "node:http";
import type { AddressInfo } from "node:net";

const streams = new Set<ServerResponse>();
let chats = 0;

const server = createServer((request, response) => {
  const { pathname } = new URL(request.url ?? "", "http://engine");
  request.resume();
  if (pathname === "/event") {
    streams.add(response.once("close", () => streams.delete(response)));
    response.write("data: {}\n\n");
    return;
  }
  const answers: Record<string, () => unknown> = {
    "/agent": () => [{ name: "ombrelay", permission: [] }],
    "/session": () => ({ id: `chat${++chats}` }),
    "/streams": () => streams.size,
  };
  // A path without an entry is answered with `true`, while `??` lets a stream count of 0 through
  // as 0.
  response.end(JSON.stringify(answers[pathname]?.() ?? true));
  if (!pathname.endsWith("/prompt_async")) return;
  // For /session/chat3/prompt_async the split gives "", "session", "chat3" and "prompt_async", so
  // index 2 is the chat's id. The prompt's own answer has already been ended when the event goes
  // out to the open streams.
  const idle = { type: "session.idle", properties: { sessionID: pathname.split("/")[2] } };
  for (const stream of streams) stream.write(`data: ${JSON.stringify(idle)}\n\n`);
});
server.listen(0, "127.0.0.1", () => process.send?.((server.address() as AddressInfo).port));
process.once("disconnect", () => process.exit());
