// Requests that no client of ours sends. Each attack answers what the server should not have done.
import { setTimeout as pause } from "node:timers/promises";
import type { Chance } from "./chance.ts";
import { headOf, openSocket, statusOf } from "./raw-request.ts";

export type Target = { port: number; workspace: string; token: string; chance: Chance };

export type Attack = { name: string; run(target: Target): Promise<string[]> };

const MEGABYTE = "x".repeat(2 ** 20);
const HOLD_MS = 2000;

export const ATTACKS: readonly Attack[] = [
  {
    name: "requests for other hosts",
    async run({ port, token }) {
      const hosts = ["evil.example", "127.0.0.1.evil.example", "localhost.evil.example", "", "a b"];
      const authorization = `Bearer ${token}`;
      const requests = hosts.map((host) => headOf("GET /status", { host, authorization }));
      requests.push("GET /status HTTP/1.1\r\n\r\n");
      return unlessAnswered(port, requests, (status) => status === 400);
    },
  },
  {
    name: "odd paths",
    async run({ port, workspace, token, chance }) {
      const pieces = ["..", "%2e%2e", "%00", "%ff", "%", "", "\\", ";", "?", "#", "%2f", "[", "~"];
      const names = ["workspace", workspace, "opencode", "session", "w", "config", "brivane", "ui"];
      const paths = Array.from({ length: 400 }, () => {
        const length = chance.between(1, 8);
        const path = Array.from({ length }, () => chance.pick([...pieces, ...names, ...names]));
        return `${chance.pick(["/", "", "//", "http://evil.example/"])}${path.join("/")}`;
      });
      paths.push(`/${"a/".repeat(7000)}`, `/workspace/${"%41".repeat(4000)}/config`, "*");
      const authorization = `Bearer ${token}`;
      const requests = paths.map((path) => {
        const method = chance.pick(["GET", "HEAD", "OPTIONS", "PROPFIND", "TRACE"]);
        return headOf(`${method} ${path}`, { authorization });
      });
      return unlessAnswered(port, requests, isNoFailure);
    },
  },
  {
    name: "broken requests",
    run({ port, token }) {
      const authorization = `Bearer ${token}`;
      const post = (headers: Record<string, string>, body: string) =>
        headOf("POST /workspace/x/config", { authorization, ...headers }) + body;
      return unlessAnswered(
        port,
        [
          "\x16\x03\x01\x02\x00\x01\x00\x01\xfc\x03\x03",
          "\0".repeat(1000),
          "GET / HTTP/9.9\r\n\r\n",
          "NONSENSE\r\n\r\n",
          headOf("CONNECT evil.example:443"),
          headOf("GET /health", { upgrade: "websocket", connection: "upgrade" }),
          post({ "transfer-encoding": "chunked", "content-length": "5" }, "0\r\n\r\n"),
          post({ "transfer-encoding": "chunked" }, "zz\r\nnonsense\r\n"),
          post({ "content-length": "-5" }, "hello"),
          post({ "content-length": "5", "content-type": "application/json" }, "[[[[["),
        ],
        isNoFailure,
      );
    },
  },
  {
    name: "huge headers",
    run: ({ port }) =>
      unlessAnswered(
        port,
        [
          headOf("GET /health", { "x-long": MEGABYTE }),
          headOf("GET /health", Object.fromEntries(namesOf(50_000).map((name) => [name, "1"]))),
          headOf(`GET /health?${MEGABYTE}`),
        ],
        (status) => status === 431 || status === 0,
      ),
  },
  {
    name: "huge bodies",
    async run({ port, workspace, token }) {
      const route = `POST /workspace/${workspace}/commands`;
      const chunk = `100000\r\n${MEGABYTE}\r\n`;
      const send = async (
        authorization: string,
        length: number,
        headers = {},
        piece = MEGABYTE,
      ) => {
        const head = headOf(route, { authorization, ...headers });
        return statusOf(port, head, ...Array<string>(length).fill(piece));
      };
      const known = `Bearer ${token}`;
      const chunked = { "transfer-encoding": "chunked" };
      const statuses = await Promise.all([
        send(known, 0, { "content-length": "99999999999" }),
        send(known, 80, chunked, chunk),
        send("Bearer nobody", 80, chunked, chunk),
      ]);
      const deep = "[".repeat(5_000_000);
      statuses.push(await statusOf(port, headOf(route, { "content-length": "5000000" }), deep));
      return `${statuses}` === "413,413,401,401" ? [] : [`answered ${statuses}`];
    },
  },
  {
    name: "half requests that never end",
    async run({ port, token }) {
      const body = { authorization: `Bearer ${token}`, "content-length": "1000" };
      const halves = ["GET /hea", headOf("POST /tokens", body) + '{"scope":'];
      return whileHeld(port, 1000, (at) => halves[at % 2]!);
    },
  },
  {
    name: "thousands of connections",
    run: ({ port }) => whileHeld(port, 4000, () => ""),
  },
  {
    name: "readers that never read",
    run({ port, workspace, token }) {
      const authorization = `Bearer ${token}`;
      const asked = [
        headOf(`GET /workspace/${workspace}/opencode/event`, { authorization }),
        headOf("GET /ui/assets/toy.js").repeat(2000),
        headOf(`GET /workspace/${workspace}/sessions`, { authorization }).repeat(500),
      ];
      return whileHeld(port, 60, (at) => asked[at % asked.length]!);
    },
  },
  {
    name: "clients that leave at once",
    async run({ port, workspace, token, chance }) {
      const authorization = `Bearer ${token}`;
      const paths = ["event", "session", "config", "provider"].map((name) => `opencode/${name}`);
      for (let round = 0; round < 20; round += 1) {
        const leaving = Array.from({ length: 50 }, async () => {
          const path = `/workspace/${workspace}/${chance.pick([...paths, "sessions", "mcp"])}`;
          const socket = await openSocket(port);
          socket.write(headOf(`GET ${path}`, { authorization }));
          await pause(chance.between(0, 20));
          socket.destroy();
        });
        await Promise.all(leaving);
      }
      return [];
    },
  },
];

const namesOf = (count: number) => Array.from({ length: count }, (_, at) => `x-${at}`);

/** What failed: the server itself, not the request. Without an engine there are honest ones. */
const isNoFailure = (status: number) => status < 500 || status === 502 || status === 503;

async function unlessAnswered(
  port: number,
  requests: string[],
  isRight: (status: number) => boolean,
): Promise<string[]> {
  const answers = requests.map(async (request) => {
    const status = await statusOf(port, request).catch((error: Error) => error.message);
    const isAsExpected = typeof status === "number" && isRight(status);
    return isAsExpected ? [] : [`${JSON.stringify(request.slice(0, 200))} got ${status}`];
  });
  return (await Promise.all(answers)).flat();
}

const OTHERS_WAIT_MS = 3000;

/** Holds many connections, on which nothing is read, and asks meanwhile as anybody else would. */
async function whileHeld(port: number, count: number, sent: (at: number) => string) {
  const opening = Array.from({ length: count }, async (_, at) => {
    const socket = await openSocket(port);
    socket.pause();
    socket.write(sent(at));
    return socket;
  });
  const sockets = (await Promise.allSettled(opening)).flatMap((opened) =>
    opened.status === "fulfilled" ? [opened.value] : [],
  );
  try {
    await pause(HOLD_MS);
    const began = Date.now();
    const status = await statusOf(port, headOf("GET /health"));
    const waited = Date.now() - began;
    if (status === 200 && waited < OTHERS_WAIT_MS) return [];
    return [`meanwhile somebody else waited ${waited} ms and got ${status}`];
  } finally {
    for (const socket of sockets) socket.destroy();
  }
}
