// Looks for secrets where they must not be: in the logs, in reports to the maker, and in responses
// to lesser tokens.
import { readdir, readFile, rm } from "node:fs/promises";
import { dirname, join } from "node:path";
import { ROUTE_ROWS } from "../../apps/server/src/routes/rows.ts";
import { createTextCaller } from "./caller.ts";
import type { Scene } from "./scene.ts";
import { MEMBER_WORD } from "./secrets.ts";

const ENGINE_PATHS = ["config", "config/providers", "provider", "agent", "mcp", "session", "path"];

/** Every route that a viewer may read, without the ones about a single thing. */
const READ_ROUTES = ROUTE_ROWS.flatMap(([method, path, auth]) =>
  method === "GET" && (auth === "none" || auth === "client") && !/:(?!id\b)/.test(path)
    ? [path]
    : [],
);

/** With the first line of its stack: a full disk cuts lines off. */
const FAILURE = /^.*(?:unhandled|uncaught).*\n +at .*$|^.*Warning: .*$/gim;
/** What a full disk and the like make of a request. */
const EXPECTED_FAILURE = /ENOSPC|EFBIG|EMFILE|disk is full|disk I\/O error|unable to open/;

/** Finds secrets, and failures that nobody foresaw. What an earlier run of the server wrote is then removed. */
export async function readLogs({ server, secrets }: Scene): Promise<string[]> {
  const found: string[] = [];
  await secrets.addEnginePassword(await server.engine());
  const folder = dirname(server.logFile);
  for (const name of await readdir(folder)) {
    if (!name.startsWith("server.log")) continue;
    const text = await readFile(join(folder, name), "utf8");
    found.push(...secrets.in(text).map((purpose) => `the server's log shows a ${purpose}`));
    const failures = text.match(FAILURE) ?? [];
    found.push(...failures.filter((lines) => !EXPECTED_FAILURE.test(lines)));
    if (join(folder, name) !== server.logFile) await rm(join(folder, name));
  }
  for (const name of await readdir(server.auditDir)) {
    const text = await readFile(join(server.auditDir, name), "utf8");
    found.push(...secrets.in(text).map((purpose) => `the audit log shows a ${purpose}`));
  }
  return found;
}

/** Reads what the relay and the usage API have received since the last time. */
export async function readReports({ cloud, secrets }: Scene): Promise<string[]> {
  const text = JSON.stringify([cloud.telemetry.posts.splice(0), cloud.usage.bodies.splice(0)]);
  const shown = [
    ...secrets.in(text),
    ...(text.includes(MEMBER_WORD) ? ["word of the member"] : []),
  ];
  return shown.map((what) => `telemetry or usage counts show a ${what}`);
}

export async function askWithLesserTokens({ server, ask, workspace, secrets }: Scene) {
  const issued = await ask<{ id: string; token: string }>("POST /tokens", { scope: "viewer" });
  const paths = [
    ...READ_ROUTES.map((path) => path.replace(":id", workspace)),
    ...ENGINE_PATHS.map((path) => `/workspace/${workspace}/opencode/${path}`),
  ];
  const callers = { "a viewer": issued.token, "the agent's shell": server.keys.token };
  const found: string[] = [];
  for (const [who, token] of Object.entries(callers)) {
    const askForText = createTextCaller(server.url, { authorization: `Bearer ${token}` });
    for (const path of paths) {
      // A refusal may tell too much as well.
      const text = await askForText(`GET ${path}`).catch(String);
      for (const purpose of secrets.in(text.replaceAll(token, ""))) {
        found.push(`GET ${path} shows ${who} a ${purpose}`);
      }
    }
  }
  await ask(`DELETE /tokens/${issued.id}`);
  return found;
}
