// The server by itself, as its command runs it.
import { setTimeout as after } from "node:timers/promises";
import { createServerLogger, type ServerLogger } from "../http/server-log.ts";
import { SERVER_VERSION } from "../version.ts";
import { markMissingWorkspaces } from "../workspaces/registry.ts";
import { parseCliArgs, printHelp } from "./command-line.ts";
import { resolveServerConfig } from "./configuration.ts";
import { startServer } from "./server.ts";
import type { ServerConfig } from "./server-config.ts";

/** Runs until a signal ends it. */
export async function runStandalone(args: string[]): Promise<void> {
  const options = parseCliArgs(args);
  if (options.help) return printHelp();
  if (options.version) return console.log(SERVER_VERSION);

  const config = await resolveServerConfig(options);
  const logger = createServerLogger(config);
  const say = (line: string) => logger.log("info", line);
  await markMissingWorkspaces(config.workspaces);
  const server = await startServer(config);

  say(`Ombrelay server listening on http://${hostOf(config)}:${server.port}`);
  showGeneratedTokens(config, logger);
  const count = config.workspaces.length;
  say(
    count === 0
      ? "No workspaces configured. Add --workspace or update server.json."
      : `Workspaces: ${count}`,
  );
  if (options.verbose) describeConfig(config).forEach(say);

  for (const signal of ["SIGINT", "SIGTERM"] as const) {
    process.once(signal, async () => {
      await Promise.race([server.stop(), after(STOP_LIMIT_MS)]);
      process.exit(0);
    });
  }
}

/** The telemetry's last flush takes a second at the most. */
const STOP_LIMIT_MS = 3000;

const hostOf = ({ host }: ServerConfig) => (host.includes(":") ? `[${host}]` : host);

/** A generated token is shown once, to a person, and never becomes part of a log. */
function showGeneratedTokens(config: ServerConfig, logger: ServerLogger): void {
  for (const [name, token, source] of [
    ["Client", config.token, config.tokenSource],
    ["Host", config.hostToken, config.hostTokenSource],
  ]) {
    if (source !== "generated") continue;
    if (process.stdout.isTTY) process.stdout.write(`${name} token: ${token}\n`);
    else logger.log("info", `The ${name?.toLowerCase()} token was generated for this run.`);
  }
}

const describeConfig = (config: ServerConfig): string[] => [
  `Config path: ${config.configPath || "unknown"}`,
  `Read-only: ${config.readOnly}`,
  `Approval: ${config.approval.mode} (${config.approval.timeoutMs}ms)`,
  `CORS origins: ${config.corsOrigins.join(", ")}`,
  `Authorized roots: ${config.authorizedRoots.join(", ")}`,
  `Token source: ${config.tokenSource}`,
  `Host token source: ${config.hostTokenSource}`,
];
