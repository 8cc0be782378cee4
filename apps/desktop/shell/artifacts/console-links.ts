// Reads and makes the console's addresses of an artifact.
import { isArtifactId } from "../cloud/artifact-id.ts";

/** The id, then the viewer's content frame with the files below it, or a name that is only for show. */
const LINK_PATH = /^\/a\/([^/]+)(?:\/content(?:\/.*)?|\/([^/]*))?\/?$/;

/** Asks for the viewer without its own header. It changes only the look. */
const EMBED_QUERY = "embed=app";

export type ArtifactLink = { id: string; name: string | null };

export const isWebUrl = ({ protocol }: URL) => protocol === "http:" || protocol === "https:";

/** The parsed address, when it is a web address on the console. */
export function onConsole(url: string, consoleOrigin: string | null | undefined): URL | undefined {
  const parsed = URL.parse(url);
  // A "blob:" address has its maker's origin too.
  return parsed && isWebUrl(parsed) && parsed.origin === consoleOrigin ? parsed : undefined;
}

export function parseConsoleArtifactLink(url: string, origin: string | null): ArtifactLink | null {
  const [, id, name = ""] = LINK_PATH.exec(onConsole(url, origin)?.pathname ?? "") ?? [];
  if (!isArtifactId(id)) return null;
  try {
    return { id, name: decodeURIComponent(name).trim() || null };
  } catch {
    return { id, name: null };
  }
}

export function consoleArtifactUrl(origin: string, { id, name }: ArtifactLink): string {
  const segments = name ? [id, name.toWellFormed()] : [id];
  return `${origin}/a/${segments.map(encodeURIComponent).join("/")}?${EMBED_QUERY}`;
}

export const isConsoleSignInUrl = (url: string, origin: string | null): boolean =>
  /^\/auth(\/|$)/.test(onConsole(url, origin)?.pathname ?? "");

/** Whether the address is the artifact's own page or one of its files. */
export const isArtifactContentUrl = (url: string, origin: string, id: string): boolean =>
  `${onConsole(url, origin)?.pathname}/`.startsWith(`/a/${id}/content/`);
