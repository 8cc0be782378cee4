// Clients that are too many, too slow or gone too soon. Others must still be served.
import { setTimeout as pause } from "node:timers/promises";
import type { Attack } from "./odd-requests.ts";
import { headOf, openSocket, statusOf } from "./raw-request.ts";

const HOLD_MS = 2000;
const OTHERS_WAIT_MS = 3000;

export const CROWDS: readonly Attack[] = [
  {
    name: "half requests that never end",
    async run({ port, token }) {
      const headers = { authorization: `Bearer ${token}`, "content-length": "1000" };
      const halves = ["GET /hea", `${headOf("POST /tokens", headers)}{"scope":`];
      return whileHeld(port, 1000, halves);
    },
  },
  {
    name: "thousands of connections",
    run: ({ port }) => whileHeld(port, 4000, [""]),
  },
  {
    name: "readers that never read",
    run({ port, workspace, token }) {
      const authorization = `Bearer ${token}`;
      return whileHeld(port, 60, [
        headOf(`GET /workspace/${workspace}/opencode/event`, { authorization }),
        headOf("GET /ui/assets/toy.js").repeat(2000),
        headOf(`GET /workspace/${workspace}/sessions`, { authorization }).repeat(500),
      ]);
    },
  },
  {
    name: "clients that leave at once",
    async run({ port, workspace, token, chance }) {
      const paths = ["opencode/event", "opencode/session", "opencode/config", "sessions", "mcp"];
      const headers = { authorization: `Bearer ${token}` };
      for (let round = 0; round < 20; round += 1) {
        const leaving = Array.from({ length: 50 }, async () => {
          const socket = await openSocket(port);
          socket.write(headOf(`GET /workspace/${workspace}/${chance.pick(paths)}`, headers));
          await pause(chance.between(0, 20));
          socket.destroy();
        });
        await Promise.all(leaving);
      }
      return [];
    },
  },
];

/** Holds many connections on which nothing is read, and asks meanwhile as anybody else would. */
async function whileHeld(port: number, count: number, requests: readonly string[]) {
  const opening = Array.from({ length: count }, async (_, at) => {
    const socket = await openSocket(port);
    socket.pause().write(requests[at % requests.length]!);
    return socket;
  });
  // This process may open fewer than that.
  const opened = (await Promise.allSettled(opening)).flatMap((one) =>
    one.status === "fulfilled" ? [one.value] : [],
  );
  try {
    await pause(HOLD_MS);
    const began = Date.now();
    const status = await statusOf(port, headOf("GET /health"));
    const waited = Date.now() - began;
    if (status === 200 && waited < OTHERS_WAIT_MS) return [];
    return [`meanwhile somebody else waited ${waited} ms and got ${status}`];
  } finally {
    for (const socket of opened) socket.destroy();
  }
}
