// Malformed requests that no client of ours sends. Reports those that the server handled wrongly.
import { ROUTE_ROWS } from "../../apps/server/src/routes/rows.ts";
import type { Chance } from "./chance.ts";
import { headOf, statusOf } from "./raw-request.ts";
import type { DrilledServer } from "./server.ts";

export type Target = DrilledServer["keys"] & { port: number; workspace: string; chance: Chance };

export type Attack = { name: string; run(target: Target): Promise<string[]> };

const MEGABYTE = "x".repeat(2 ** 20);

const PATH_PIECES = ["..", "%2e%2e", "%00", "%ff", "%", "", "\\", ";", "?", "#", "%2f", "[", "~"];
const PATH_NAMES = ["workspace", "opencode", "session", "w", "config", "brivane", "v1", "ui"];
const METHODS_THAT_READ = ["GET", "HEAD", "OPTIONS", "PROPFIND", "TRACE"];

/** Odd words there would take away what others rely on, or reach outside. */
const LEFT_ALONE = /^\/workspaces\/local|plugins|providers|voice|import|move/;
const FIELDS =
  `action agent content description dismissed displayName enabled entries extraFolders key
  label level locale name ombrelay path prompt reply scope sessionId skillButtons template title type
  url value`.split(/\s+/);
const ODD_TEXTS = ["", " ", "\0", "\ud800", "../..", "fine", "x".repeat(100_000)];
const ODD_VALUES: readonly unknown[] = [
  ...[...ODD_TEXTS, null, 0, -1, 1e300, true],
  ...[[], [null], [[]], {}, { toString: 1 }],
];

export const ODD_REQUESTS: readonly Attack[] = [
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
      const pieces = [...PATH_PIECES, ...PATH_NAMES, ...PATH_NAMES, workspace, workspace];
      const paths = Array.from({ length: 400 }, () => {
        const path = Array.from({ length: chance.between(1, 8) }, () => chance.pick(pieces));
        return `${chance.pick(["/", "", "//", "http://evil.example/"])}${path.join("/")}`;
      });
      paths.push(`/${"a/".repeat(7000)}`, `/workspace/${"%41".repeat(4000)}/config`, "*");
      const authorization = `Bearer ${token}`;
      const requests = paths.map((path) =>
        headOf(`${chance.pick(METHODS_THAT_READ)} ${path}`, { authorization }),
      );
      return unlessAnswered(port, requests, isNoFailure);
    },
  },
  {
    name: "odd bodies",
    async run({ port, workspace, token, memberKey, hostToken, chance }) {
      const rights = {
        authorization: `Bearer ${token}`,
        "x-ombrelay-host-token": hostToken,
        "x-brivane-member": memberKey,
      };
      const oddBody = () => {
        const fields = Array.from({ length: chance.between(1, 5) }, () => [
          chance.pick(FIELDS),
          chance.pick(ODD_VALUES),
        ]);
        const isObject = chance.between(0, 4) > 0;
        return JSON.stringify(isObject ? Object.fromEntries(fields) : chance.pick(ODD_VALUES));
      };
      const rows = ROUTE_ROWS.filter(
        ([method, path]) => method !== "GET" && !LEFT_ALONE.test(path),
      );
      const requests = rows.flatMap(([method, path]) => {
        const named = path.replace("/workspace/:id", `/workspace/${workspace}`);
        return Array.from({ length: 20 }, () => {
          const body = oddBody();
          const headers = { ...rights, "content-length": `${Buffer.byteLength(body)}` };
          return `${headOf(`${method} ${named.replace(/:\w+/g, "none")}`, headers)}${body}`;
        });
      });
      return unlessAnswered(port, requests, isNoFailure);
    },
  },
  {
    name: "broken requests",
    run({ port, token }) {
      const post = (headers: Record<string, string>, body: string) =>
        headOf("POST /workspace/x/config", { authorization: `Bearer ${token}`, ...headers }) + body;
      const requests = [
        "\x16\x03\x01\x02\x00\x01\x00\x01\xfc\x03\x03",
        "\0".repeat(1000),
        "GET / HTTP/9.9\r\n\r\n",
        "NONSENSE\r\n\r\n",
        headOf("CONNECT evil.example:443"),
        headOf("GET /health", { upgrade: "websocket", connection: "upgrade" }),
        post({ "transfer-encoding": "chunked", "content-length": "5" }, "0\r\n\r\n"),
        post({ "transfer-encoding": "chunked" }, "zz\r\nnonsense\r\n"),
        post({ "content-length": "-5" }, "hello"),
        post({ "content-length": "5" }, "[[[[["),
      ];
      return unlessAnswered(port, requests, isNoFailure);
    },
  },
  {
    name: "huge headers",
    run({ port }) {
      const many = Array.from({ length: 50_000 }, (_, at) => [`x-${at}`, "1"]);
      const requests = [
        headOf("GET /health", { "x-long": MEGABYTE }),
        headOf("GET /health", Object.fromEntries(many)),
        headOf(`GET /health?${MEGABYTE}`),
      ];
      return unlessAnswered(port, requests, (status) => status === 431 || status === 0);
    },
  },
  {
    name: "huge bodies",
    async run({ port, workspace, token }) {
      const route = `POST /workspace/${workspace}/sessions`;
      const chunks = Array<string>(80).fill(`100000\r\n${MEGABYTE}\r\n`);
      const chunked = { "transfer-encoding": "chunked" };
      const authorization = `Bearer ${token}`;
      const statuses = await Promise.all([
        statusOf(port, headOf(route, { authorization, "content-length": "99999999999" })),
        statusOf(port, headOf(route, { authorization, ...chunked }), ...chunks),
        statusOf(port, headOf(route, chunked), ...chunks),
      ]);
      return `${statuses}` === "413,413,401" ? [] : [`answered ${statuses}`];
    },
  },
];

/**
 * Whether the status blames the request and not the server. Without an engine, 502 and 503 are
 * correct.
 */
const isNoFailure = (status: number) => status < 500 || status === 502 || status === 503;

async function unlessAnswered(
  port: number,
  requests: readonly string[],
  isRight: (status: number) => boolean,
): Promise<string[]> {
  const answers = requests.map(async (request) => {
    const status = await statusOf(port, request).catch((error: Error) => error.message);
    if (typeof status === "number" && isRight(status)) return [];
    return [`${JSON.stringify(request.slice(0, 200))} got ${status}`];
  });
  return (await Promise.all(answers)).flat();
}
