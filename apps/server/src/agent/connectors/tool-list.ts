// Lists an MCP server's tools. The engine has no API for that, so the server is asked directly. A
// server that needs a sign-in or doesn't respond yields no list.
import { firstOf } from "@ombrelay/foundation/async/first-of";
import { steadyNow } from "@ombrelay/foundation/values/steady-clock";
import { askLocalServer } from "./local-listing.ts";
import { ANSWER_TIMEOUT_MS, type ListedTool, toolsOf } from "./mcp-messages.ts";
import { askRemoteServer } from "./remote-listing.ts";
import { withVariables } from "./variables.ts";

export type { ListedTool } from "./mcp-messages.ts";

/** Starting a server takes seconds, and for a package runner often a download. */
const LISTED_FOR_MS = 5 * 60_000;

type Listing = { askedAt: number; tools: Promise<ListedTool[]> };
const listings = new Map<string, Listing>();

/**
 * Calls for the same entry share one cached result; a failure isn't cached. A local server that is
 * still being installed goes on with that, and its tools are there for a later call.
 */
export function listMcpServerTools(
  entry: Record<string, unknown>,
  now: number = steadyNow(),
): Promise<ListedTool[]> {
  const tools = listingOf(entry, now);
  if (entry.type !== "local") return tools;
  const onTimeout = () => {
    throw new Error("The server did not answer.");
  };
  return firstOf(tools, { ms: ANSWER_TIMEOUT_MS, onTimeout });
}

function listingOf(entry: Record<string, unknown>, now: number): Promise<ListedTool[]> {
  const key = JSON.stringify(entry);
  const known = listings.get(key);
  if (known && now - known.askedAt < LISTED_FOR_MS) return known.tools;

  const listing = { askedAt: now, tools: ask(entry) };
  listings.set(key, listing);
  listing.tools.catch(() => {
    if (listings.get(key) === listing) listings.delete(key);
  });
  return listing.tools;
}

async function ask(stored: Record<string, unknown>): Promise<ListedTool[]> {
  const entry = await withVariables(stored);
  const answer = await (entry.type === "local" ? askLocalServer(entry) : askRemoteServer(entry));
  const tools = toolsOf(answer);
  if (!tools) throw new Error("The server gave no list of tools.");
  return tools;
}
