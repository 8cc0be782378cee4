/** The tokens that the cloud has issued. With a file they outlive it, kept there as hashes only. */
import { createHash, randomBytes } from "node:crypto";
import { existsSync, readFileSync, renameSync, writeFileSync } from "node:fs";

export const newToken = () => randomBytes(32).toString("base64url");

/** A member's sign-in. When it ends, every token made from it ends too. */
export type SignedIn = { id: string; sub: string };

type Kind = "access" | "refresh";
type Issued = { kind: Kind; signedIn: SignedIn; expiresAt: number };

const hashOf = (token: string) => createHash("sha256").update(token).digest("hex");

export type Tokens = ReturnType<typeof createTokens>;

export function createTokens(file?: string) {
  const saved = file && existsSync(file) ? JSON.parse(readFileSync(file, "utf8")) : [];
  const issued = new Map<string, Issued>(saved);

  function removeAndSave(isGone: (token: Issued) => boolean) {
    for (const [hash, token] of issued) if (isGone(token)) issued.delete(hash);
    if (!file) return;
    const timed = [...issued].filter(([, { expiresAt }]) => Number.isFinite(expiresAt));
    writeFileSync(`${file}.tmp`, JSON.stringify(timed));
    renameSync(`${file}.tmp`, file);
  }

  return {
    /** A token with an endless lifetime is not saved: it is good while this cloud runs. */
    issue(kind: Kind, signedIn: SignedIn, lifetimeMs: number) {
      // The prefix lets a test search files and logs for a token.
      const token = `stand-in-${kind}-${newToken()}`;
      issued.set(hashOf(token), { kind, signedIn, expiresAt: Date.now() + lifetimeMs });
      if (Number.isFinite(lifetimeMs)) removeAndSave(({ expiresAt }) => expiresAt < Date.now());
      return token;
    },
    /** The sign-in of a token that is still good. */
    find(kind: Kind, token: string) {
      const found = issued.get(hashOf(token));
      return found?.kind === kind && found.expiresAt > Date.now() ? found.signedIn : undefined;
    },
    end: ({ id }: SignedIn) => removeAndSave(({ signedIn }) => signedIn.id === id),
  };
}
