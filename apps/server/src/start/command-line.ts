// The options of the server's command.
import type { CliOptions } from "../core/config/server-config.ts";

/**
 * Turns an option's text into the fields to set. It is given the options read so far, so a reader
 * can add to them, as --workspace does, or fall back on an earlier value: "--port 1 --port x"
 * stays at 1.
 */
type ReadOption = (value: string, given: CliOptions) => Partial<CliOptions>;

/** Each option as the help shows it. One with a placeholder takes the next argument, whatever it is. */
const OPTIONS: readonly (readonly [usage: string, help: string, read: ReadOption])[] = [
  ["--config <path>", "Path to server.json", (configPath) => ({ configPath })],
  ["--host <host>", "Hostname (default 127.0.0.1)", (host) => ({ host })],
  ["--port <port>", "Port (default 8787)", (text, { port }) => ({ port: numberOf(text) ?? port })],
  ["--token <token>", "Client bearer token", (token) => ({ token })],
  ["--host-token <token>", "Host approval token", (hostToken) => ({ hostToken })],
  [
    "--approval <mode>",
    "manual | auto",
    (mode) => (mode === "manual" || mode === "auto" ? { approvalMode: mode } : {}),
  ],
  [
    "--approval-timeout <ms>",
    "Approval timeout",
    (text, given) => ({ approvalTimeoutMs: numberOf(text) ?? given.approvalTimeoutMs }),
  ],
  [
    "--opencode-base-url <url>",
    "OpenCode base URL to share",
    (opencodeBaseUrl) => ({ opencodeBaseUrl }),
  ],
  [
    "--opencode-directory <path>",
    "OpenCode workspace directory to share",
    (opencodeDirectory) => ({ opencodeDirectory }),
  ],
  [
    "--opencode-username <user>",
    "OpenCode server username",
    (opencodeUsername) => ({ opencodeUsername }),
  ],
  [
    "--opencode-password <pass>",
    "OpenCode server password",
    (opencodePassword) => ({ opencodePassword }),
  ],
  [
    "--workspace <path>",
    "Workspace root (repeatable)",
    (path, { workspaces }) => ({ workspaces: path ? [...workspaces, path] : workspaces }),
  ],
  [
    "--cors <origins>",
    "Comma-separated origins or *",
    (origins) => ({ corsOrigins: listOf(origins) }),
  ],
  ["--read-only", "Disable writes", () => ({ readOnly: true })],
  ["--log-format <format>", "Log output format: pretty | json", (logFormat) => ({ logFormat })],
  ["--log-requests", "Log incoming requests (default: true)", () => ({ logRequests: true })],
  ["--no-log-requests", "Disable request logging", () => ({ logRequests: false })],
  ["--verbose", "Print resolved config", () => ({ verbose: true })],
  ["--version", "Show version", () => ({ version: true })],
];

/** Never throws: unknown arguments are skipped. */
export function parseCliArgs(argv: readonly string[]): CliOptions {
  // The list has to exist from the start, because the --workspace reader spreads it.
  const options: CliOptions = { workspaces: [] };
  const left = [...argv];
  while (left.length > 0) {
    const argument = left.shift();
    // Help is not in the table, so it is handled here, and the lookup below then finds nothing.
    if (argument === "--help" || argument === "-h") options.help = true;
    // Matches the first word of the usage text against the whole argument. "--port=1" therefore
    // matches nothing and is skipped, and the empty array leaves both usage and read undefined.
    const [usage, , read] = OPTIONS.find(([shown]) => shown.split(" ")[0] === argument) ?? [];
    // A space in the usage text means a placeholder, so "--token --read-only" makes "--read-only"
    // the token. A flag gets "" instead, which keeps it apart from an option at the very end whose
    // value is absent: that one is undefined and is dropped below.
    const value = usage?.includes(" ") ? left.shift() : "";
    if (read && value !== undefined) Object.assign(options, read(value, options));
  }
  return options;
}

export function printHelp(): void {
  // The longest option apart from the engine's, which overflow the column.
  const width = "--approval-timeout <ms>".length;
  const lines = OPTIONS.map(([usage, help]) => `  ${usage.padEnd(width)} ${help}`);
  process.stdout.write(`${["ombrelay-server", "", "Options:", ...lines].join("\n")}\n`);
}

/** A number, or a string that is entirely a number. */
export function numberOf(value: unknown): number | undefined {
  // Blank text is left as a string and so gives undefined, where Number("") would give 0. "80x"
  // becomes NaN and is turned away by the check below, while "0" is a valid result.
  const number = typeof value === "string" && value.trim() ? Number(value) : value;
  return typeof number === "number" && Number.isFinite(number) ? number : undefined;
}

/** The items of a comma-separated list. */
export const listOf = (text = ""): string[] =>
  text
    .split(",")
    .map((item) => item.trim())
    .filter(Boolean);
