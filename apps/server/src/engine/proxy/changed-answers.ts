// Changes what the engine returns before a client gets it. Its settings include this server's own
// token and connectors' keys, which a viewer may request, and so may the agent's shell.
import { isNotInstalled } from "@ombrelay/foundation/process/not-installed";
import { fieldsOf, isRecord } from "@ombrelay/foundation/values/plain-object";
import { sanitizeDiagnosticText } from "../../agent/connectors/diagnostic-text.ts";
import { variablesWithoutValue } from "../../agent/connectors/variables.ts";
import type { ServerConfig } from "../../core/config/server-config.ts";
import type { HttpResponse } from "../../core/http/messages.ts";
import { readRuntimeOpencodeConfig, runtimeMcpMap } from "../../core/state/engine-record.ts";
import { redactConfigSecrets, redactConfigSecretsDeep } from "../configuration/secret-masking.ts";
import type { EngineRequest } from "./engine-request.ts";

type Change = (value: unknown) => unknown;

/** How the response to a request is changed; undefined for most. */
export function changeOf(
  { segments: [first, second], member }: EngineRequest,
  config: ServerConfig,
): Change | undefined {
  if (first === "mcp" && second === undefined) return (states) => withPlainStates(states, config);
  return (first === "config" || first === "provider") && !member ? masked : undefined;
}

/** The response with its value changed. Throws when it isn't JSON, since secrets may then be in it. */
export async function withChange(answer: HttpResponse, change: Change): Promise<HttpResponse> {
  const { status, headers } = answer;
  const text = await answer.text();
  // The response to HEAD is empty.
  const value = text ? await change(JSON.parse(text)) : undefined;
  headers.delete("content-length");
  return new Response(JSON.stringify(value), { status, headers });
}

/** How script runtimes report a program that they couldn't start. The engine may run on any of them. */
const NOT_STARTED = [
  /^spawn (?<program>.+) (?<code>E[A-Z]+)$/,
  /^(?<code>E[A-Z]+): .+, \w*spawn '(?<program>.+)'$/,
  /^Executable not found in \$PATH: "(?<program>.+)"$/,
];

/**
 * The connectors' states, which give the system's error for a program that couldn't be started, and
 * may quote the key in its address or in what a program printed.
 */
async function withPlainStates(states: unknown, config: ServerConfig): Promise<unknown> {
  for (const [name, state] of Object.entries(fieldsOf(states))) {
    if (!isRecord(state) || typeof state["error"] !== "string") continue;
    const { error } = state;
    const found = NOT_STARTED.map((form) => form.exec(error)?.groups).find(Boolean);
    const { program, code = "ENOENT" } = found ?? {};
    state["error"] =
      program !== undefined && isNotInstalled({ code }, program)
        ? `${program} is not installed. Install it, then switch the connector on again.`
        : sanitizeDiagnosticText(error) + (await adviceOnVariables(name, config));
  }
  // The engine has these switched off for now.
  const installing = [...config.mcpTries.firstStarts.keys()].map((name) => [name, INSTALLING]);
  return isRecord(states) ? { ...states, ...Object.fromEntries(installing) } : states;
}

const INSTALLING = {
  status: "connecting",
  error: "It is still being installed. The agent can use it from the first message after that.",
};

/** A server that lacks its key often just ends, so its failure doesn't say why. */
async function adviceOnVariables(connector: string, config: ServerConfig): Promise<string> {
  const entry = runtimeMcpMap(await readRuntimeOpencodeConfig(config))[connector];
  const names = await variablesWithoutValue(entry);
  if (names.length === 0) return "";
  return ` (The app has no value for ${names.join(", ")}. Save each in Brivane Plenvo Environment Variables: the change takes effect the next time the app starts.)`;
}

function masked(settings: unknown): unknown {
  // Connectors are found at the top of a configuration only.
  const known = isRecord(settings) ? redactConfigSecrets(settings) : settings;
  const { value } = redactConfigSecretsDeep({ value: known });
  // A provider's `env` lists the names of variables, not their values.
  const shown = providersIn(value);
  for (const [at, { env }] of providersIn(settings).entries()) {
    if (Array.isArray(env)) Object.assign(shown[at] ?? {}, { env });
  }
  return value;
}

/** The providers in a response of "/config", "/config/providers" or "/provider". */
function providersIn(settings: unknown) {
  const { provider, providers, all } = fieldsOf(settings);
  return [Object.values(fieldsOf(provider)), providers, all].flat().filter(isRecord);
}
