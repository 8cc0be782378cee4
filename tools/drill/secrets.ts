// What must never stand in a log, nor in a response to whoever may not have it.
import { readFile } from "node:fs/promises";
import { newSecret } from "@ombrelay/foundation/values/secrets";

export type Secrets = ReturnType<typeof createSecrets>;

/** Stands in what the member writes. No report to the maker may show it. */
export const MEMBER_WORD = "zebrafish";

/** The drill's own say what they are for; the server's tokens are known by their beginning. */
const KNOWN_BY_FORM = /drill-secret-for-([a-z-]+)-[0-9a-f]{64}|zqt_[0-9a-f]{32}/g;
/** The stand-in cloud's access, refresh, rail and ID tokens, also those that are spent. */
const CLOUD_TOKEN = /(?:stand-in-access-|stand-in-refresh-|zq_mcp_at_)[\w-]{43}|eyJ[\w-]+\.eyJ/;

export function createSecrets() {
  /** Texts that somebody else chose, and what they are for. */
  const others = new Map<string, string>();
  return {
    create: (purpose: string) => `drill-secret-for-${purpose}-${newSecret()}`,
    add: (purpose: string, secret: string) => void others.set(secret, purpose),

    /** Notes the password of a running engine, which only its environment tells (on Linux). */
    async addEnginePassword(pid = 0): Promise<void> {
      const environment = await readFile(`/proc/${pid}/environ`, "utf8").catch(() => "");
      const password = /\0OPENCODE_SERVER_PASSWORD=([^\0]+)/.exec(environment)?.[1];
      if (password) others.set(password, "engine-password");
    },

    /** What the secrets in a text are for. */
    in(text: string): string[] {
      const ours = text.matchAll(KNOWN_BY_FORM).map(([, purpose = "issued-token"]) => purpose);
      const theirs = [...others].flatMap(([secret, purpose]) =>
        text.includes(secret) ? [purpose] : [],
      );
      const clouds = CLOUD_TOKEN.test(text) ? ["token of the cloud"] : [];
      return [...new Set([...ours, ...theirs, ...clouds])];
    },
  };
}
