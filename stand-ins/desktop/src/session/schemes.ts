// The app's own URL schemes. Chromium can't be taught one, so it sees "NAME://HOST/" as
// "http://HOST.NAME.localhost/", which is a secure context too and never leaves the gate.
import type { CustomScheme } from "electron";

export type Schemes = ReturnType<typeof createSchemes>;

export function createSchemes() {
  let names: string[] = [];
  const translate = (
    text: string,
    pattern: (name: string) => string,
    to: (name: string) => string,
  ) =>
    names.reduce((result, name) => result.replace(new RegExp(pattern(name), "gi"), to(name)), text);

  return {
    /** As in the real runtime, only one registration counts. */
    register(schemes: CustomScheme[]) {
      if (names.length > 0) throw new Error("Privileged schemes must be registered in one call.");
      names = schemes.filter(({ privileges }) => privileges?.standard).map(({ scheme }) => scheme);
    },
    has: (name: string) => names.includes(name),
    toChromium: (url: string) =>
      translate(
        url,
        (name) => `^${name}://([^/?#]+)`,
        (name) => `http://$1.${name}.localhost`,
      ),
    /** Translates every such address in the text. */
    toApp: (text: string) =>
      translate(
        text,
        (name) => `http://([\\w.-]+)\\.${name}\\.localhost(?![\\w.:-])`,
        (name) => `${name}://$1`,
      ),
    /** A content security policy, which may name a scheme as a source. */
    policyToChromium: (policy: string) =>
      translate(
        policy,
        (name) => `(?<=\\s)${name}:(?=[\\s;]|$)`,
        (name) => `http://*.${name}.localhost`,
      ),
  };
}
