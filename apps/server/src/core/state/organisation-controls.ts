// What an organisation's administrator can switch off for the agent, and what each switch denies.

import { isRecord } from "@ombrelay/foundation/values/plain-object";
import { isAllowed } from "@ombrelay/types/organisation-switch";
import {
  RUN_ATTACHED_FILE_PERMISSION,
  RUN_OUTSIDE_SANDBOX_PERMISSION,
} from "@ombrelay/types/run-permissions";

export type EngineControl = {
  /** The control's name in the cloud's response and in the stored values. */
  id: string;
  title: string;
  /** What the member is told when a call is refused. */
  userNotice: string;
  /** Engine tools, by name or with the engine's own wildcard. */
  denies: readonly string[];
  disablesMcpServer?: string;
  defaultValue: boolean;
};

/** A new control over an agent's tool is a new entry here and nothing else. */
export const ENGINE_CONTROLS: readonly EngineControl[] = [
  {
    id: "allowBrowser",
    title: "Browser",
    userNotice: "Your organization administrator has turned off the browser.",
    denies: ["web_*"],
    defaultValue: true,
  },
  {
    id: "allowWebAccess",
    title: "Fetch and search the web",
    userNotice: "Your organization administrator has turned off fetching and searching the web.",
    denies: ["webfetch", "websearch", "codesearch", "download"],
    defaultValue: true,
  },
  {
    id: "allowShellCommands",
    title: "Shell commands",
    userNotice: "Your organization administrator has turned off shell commands.",
    denies: ["bash", RUN_ATTACHED_FILE_PERMISSION, RUN_OUTSIDE_SANDBOX_PERMISSION],
    defaultValue: true,
  },
  {
    id: "allowComputerUse",
    title: "Computer use",
    userNotice: "Your organization administrator has turned off computer use.",
    denies: ["computer-use_*"],
    disablesMcpServer: "computer-use",
    defaultValue: true,
  },
];

/** By control id; a control that is not named is at its default. */
export type OrgControlValues = Readonly<Record<string, boolean>>;

/**
 * The controls in the cloud's desktop configuration that differ from their defaults. `undefined`
 * for an unusable response, which must never be read as "everything on".
 */
export function orgControlsFromAnswer(answer: unknown): OrgControlValues | undefined {
  // The cloud omits unset controls but always sends the level. Without it, this is a proxy's page
  // or an error body.
  if (!isRecord(answer) || typeof answer.telemetryLevel !== "string") return undefined;
  const values: Record<string, boolean> = {};
  for (const { id, defaultValue } of ENGINE_CONTROLS) {
    const value = isAllowed(answer[id] ?? defaultValue);
    if (value !== defaultValue) values[id] = value;
  }
  return values;
}

const switchedOff = (values: OrgControlValues) =>
  ENGINE_CONTROLS.filter(({ id, defaultValue }) => !(values[id] ?? defaultValue));

/** Permission rules for the engine. They must come last, since the last matching rule wins. */
export const orgControlDenies = (values: OrgControlValues): Record<string, "deny"> =>
  Object.fromEntries(
    switchedOff(values).flatMap(({ denies }) => denies.map((tool) => [tool, "deny"] as const)),
  );

/** The MCP servers that must not start. */
export const orgControlOffServers = (values: OrgControlValues): string[] =>
  switchedOff(values).flatMap(({ disablesMcpServer }) => disablesMcpServer ?? []);

/** `mayPublish` is false when the organisation's publish policy forbids it, which is no control. */
export function orgControlsPromptLine(
  values: OrgControlValues,
  mayPublish = true,
): string | undefined {
  const titles = switchedOff(values).map(({ title }) => title);
  if (!mayPublish) titles.push("Publishing pages");
  if (titles.length === 0) return undefined;
  return `Your organization's administrator has switched off: ${titles.join(", ")}. The administrator decides this, so say so if the user asks for it.`;
}

/** For the hook that refuses calls even in an engine that hasn't reloaded since the switch. */
export const orgControlRefusals = (values: OrgControlValues) =>
  switchedOff(values).map(({ denies, userNotice }) => ({ tools: denies, sentence: userNotice }));
