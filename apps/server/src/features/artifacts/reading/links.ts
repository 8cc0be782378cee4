// Finds an artifact's id in what the agent names.
import { artifactError } from "../failures.ts";

const ARTIFACT_ID = /^[\w-]{1,64}$/;
/** The name after the id is only for show. */
const LINK_PATH = /^\/a\/([\w-]{1,64})(?:\/[^/]*)?\/?$/;
const NO_CONSOLE = "https://console.invalid";

function idIn(address: URL | null): string | undefined {
  const isWeb = address?.protocol === "http:" || address?.protocol === "https:";
  return isWeb ? LINK_PATH.exec(address.pathname)?.[1] : undefined;
}

/** Takes an id, a link, a link without its scheme or a path on the console. Throws for the rest. */
export function artifactIdOf(input: string, consoleOrigin: string | null): string {
  const text = input.trim();
  if (ARTIFACT_ID.test(text)) return text;
  const address = /\s/.test(text) ? null : addressOf(text, consoleOrigin ?? NO_CONSOLE);
  const id = idIn(address);
  if (!id) {
    const message = "Give the link of an artifact (it has /a/ and an id in it) or its id.";
    throw artifactError(400, "invalid_artifact_link", message);
  }
  if (address?.origin === consoleOrigin) return id;
  const message = consoleOrigin
    ? `That link is not on your organization's Console (${consoleOrigin}), so it cannot be read here; it may belong to another organization.`
    : "Brivane Plenvo has no Console address to read a link on; give the artifact's id instead.";
  throw artifactError(400, "other_console", message);
}

function addressOf(text: string, origin: string): URL | null {
  if (text.startsWith("/")) return URL.parse(text, origin);
  return URL.parse(text.includes("://") ? text : `${new URL(origin).protocol}//${text}`);
}

/** For a fetch, which names a full address: the id, when it is an artifact's link on this console. */
export function artifactIdOfLink(url: string, consoleOrigin: string | null): string | undefined {
  const text = url.trim();
  const address = /\s/.test(text) ? null : URL.parse(text);
  return address?.origin === consoleOrigin ? idIn(address) : undefined;
}
