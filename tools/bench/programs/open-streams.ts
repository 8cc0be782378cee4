// Holds event streams open and reads them, as windows do.
import { once } from "node:events";
import { Agent, get, type IncomingMessage } from "node:http";

const [port, path, token, count] = process.argv.slice(2);
const agent = new Agent({ maxSockets: Number(count) });
const headers = { authorization: `Bearer ${token}` };

const opened = Array.from({ length: Number(count) }, async () => {
  const [stream] = await once(get({ port, host: "127.0.0.1", path, headers, agent }), "response");
  // Flowing without a listener discards the data, so unread events can't fill the buffers and hold
  // the sender back.
  (stream as IncomingMessage).resume();
  if (stream.statusCode !== 200) throw new Error(`${path} answered ${stream.statusCode}`);
});
// The number is sent only after each stream has answered 200; one other status rejects here and
// ends the process.
await Promise.all(opened);
process.once("disconnect", () => process.exit());
process.send?.(opened.length);
