import assert from "node:assert/strict";
import { once } from "node:events";
import type { AddressInfo } from "node:net";
import { test } from "node:test";
import { WebSocket, WebSocketServer } from "ws";
import { createPtySessions } from "./sessions.ts";

test("a terminal shows a late client what came before, takes its keys and ends with it", async () => {
  const environment = { PATH: process.env.PATH, HIDDEN: "secret" };
  const sessions = createPtySessions({ environment });
  const script = 'echo "<$HIDDEN>"; read answer; echo "got $answer"; read last';
  const env = { HIDDEN: "" };
  const { id } = sessions.create({ command: "/bin/sh", args: ["-c", script], env });

  const server = new WebSocketServer({ port: 0, host: "127.0.0.1" });
  server.on("connection", (socket) => sessions.connect(id, socket));
  await once(server, "listening");
  const client = new WebSocket(`ws://127.0.0.1:${(server.address() as AddressInfo).port}`);
  let seen = "";
  client.on("message", (piece) => {
    seen += piece;
  });
  const shows = async (text: string) => {
    while (!seen.includes(text)) await once(client, "message");
  };
  await shows("<>");
  client.send("yes\r");
  await shows("got yes");

  const closed = once(client, "close");
  assert.equal(await sessions.remove(id), true);
  await closed;
  assert.deepEqual(sessions.list(), []);
  server.close();
});
