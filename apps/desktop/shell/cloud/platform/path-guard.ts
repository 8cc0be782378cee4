// The page names the path of a call that carries the member's token, so it must stay under "/v1/".
import { textOf } from "@ombrelay/foundation/values/texts";
import { vantorError } from "./vantor-errors.ts";

/** How often a proxy on the way may decode the path again. */
const DECODINGS = 3;

const REFUSED_FORMS = [
  /[\\\t\n\r]/, // an address parser turns these into "/" or drops them
  /[\u0000- ]$/, // and it drops these at the end
  /\/\//,
  /%(25)*2e/i, // a dot, encoded any number of times
];

export function assertVantorPath(path: unknown, base: string): asserts path is string {
  if (typeof path !== "string" || !path.startsWith("/")) throw vantorError("invalid_vantor_path");
  const [full, root] = [URL.parse(base + path), URL.parse(`${base}/v1/`)];
  if (!full || !root) throw vantorError("vantor_unavailable");
  const proper = withoutQuery(path);
  const isRoute =
    proper.startsWith("/v1/") &&
    !REFUSED_FORMS.some((form) => form.test(proper)) &&
    !hidesDotSegment(proper) &&
    full.pathname.startsWith(root.pathname);
  if (!isRoute) throw vantorError("invalid_vantor_path");
}

/** The handoff returns an address that signs a browser in as the member, which the page never gets. */
export function refuseConsoleHandoff(path: unknown) {
  let text = withoutQuery(textOf(path) ?? "");
  for (let decodings = 0; decodings < DECODINGS; decodings += 1) text = decodeOnce(text);
  if (/^\/v1[/\\]+console[/\\]+handoff\b/i.test(text)) throw vantorError("invalid_vantor_path");
}

const withoutQuery = (path: string) => path.split(/[?#]/, 1)[0]!;

/** Each escape on its own, as the most lenient proxy would: `decodeURIComponent` gives up on a bad one. */
const decodeOnce = (text: string) =>
  text.replace(/%([\da-f]{2})/gi, (_escape, hex: string) =>
    String.fromCharCode(Number.parseInt(hex, 16)),
  );

function hidesDotSegment(path: string) {
  let text = path;
  for (let decodings = 0; decodings <= DECODINGS; decodings += 1) {
    if (text.split(/[/\\]/).some((piece) => piece === "." || piece === "..")) return true;
    const decoded = decodeOnce(text);
    if (decoded === text) return false;
    text = decoded;
  }
  return true; // No caller encodes a path that often.
}
