// Lists an MCP server's tools. The engine has no API for that, so the server is asked directly. A
// server that needs a sign-in or doesn't respond yields no list.
import { stat } from "node:fs/promises";
import { firstOf } from "@ombrelay/foundation/async/first-of";
import { lookPatiently } from "@ombrelay/foundation/files/patient-looks";
import { steadyNow } from "@ombrelay/foundation/values/steady-clock";
import type { ServerConfig } from "../../core/config/server-config.ts";
import { isProject } from "../../core/config/workspace-info.ts";
import { askLocalServer } from "./local-listing.ts";
import { ANSWER_TIMEOUT_MS, type ListedTool, toolsOf } from "./mcp-messages.ts";
import { askRemoteServer } from "./remote-listing.ts";
import { withVariables } from "./variables.ts";

export type { ListedTool } from "./mcp-messages.ts";

/** Starting a server takes seconds, and for a package runner often a download. */
const LISTED_FOR_MS = 5 * 60_000;

type Listing = { askedAt: number; tools: Promise<ListedTool[]>; listed?: ListedTool[] };
const listings = new Map<string, Listing>();

type Options = {
  /** Where a local server is started, since its command may hold relative paths. */
  folder?: string | undefined;
  now?: number;
};

/** The engine starts a connector in each project's folder. This is the one that was used last. */
export const folderOfPrograms = ({ workspaces }: Pick<ServerConfig, "workspaces">) =>
  workspaces.find((workspace) => isProject(workspace) && !workspace.missing)?.path;

/** A server that is switched off and on again while it is being installed must not be installed twice. */
const keyOf = ({ enabled: _, ...entry }: Record<string, unknown>) => JSON.stringify(entry);

/**
 * Calls for the same entry share one cached result; a failure isn't cached. A local server that is
 * still being installed goes on with that, and its tools are there for a later call.
 */
export function listMcpServerTools(
  entry: Record<string, unknown>,
  options?: Options,
): Promise<ListedTool[]> {
  const tools = firstStartOf(entry, options);
  if (entry.type !== "local") return tools;
  const onTimeout = () => {
    throw new Error("The server did not answer.");
  };
  return firstOf(tools, { ms: ANSWER_TIMEOUT_MS, onTimeout });
}

/** The tools that the server listed before, if it did. It isn't asked, since it may run only once. */
export const knownMcpServerTools = (entry: Record<string, unknown>): ListedTool[] =>
  listings.get(keyOf(entry))?.listed ?? [];

/** The same as a listing, but also waits for a server that is being installed. */
export function firstStartOf(
  entry: Record<string, unknown>,
  { folder, now = steadyNow() }: Options = {},
): Promise<ListedTool[]> {
  const key = keyOf(entry);
  const known = listings.get(key);
  if (known && now - known.askedAt < LISTED_FOR_MS) return known.tools;

  const listing: Listing = { askedAt: now, tools: ask(entry, folder) };
  listings.set(key, listing);
  listing.tools.then(
    (tools) => {
      listing.listed = tools;
    },
    () => {
      if (listings.get(key) === listing) listings.delete(key);
    },
  );
  return listing.tools;
}

async function ask(stored: Record<string, unknown>, folder?: string): Promise<ListedTool[]> {
  const entry = await withVariables(stored);
  const answer = await (entry.type === "local"
    ? askLocalServer(entry, folder && (await folderThatAnswers(folder)))
    : askRemoteServer(entry));
  const tools = toolsOf(answer);
  if (!tools) throw new Error("The server gave no list of tools.");
  return tools;
}

/** In one that is away, no program can be started. */
const folderThatAnswers = (folder: string) =>
  lookPatiently(folder, () => stat(folder)).then(
    () => folder,
    () => undefined,
  );
