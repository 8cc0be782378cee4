// The tokens that the server's host has issued. The file holds only their digests.
import { randomUUID } from "node:crypto";
import { createJobQueue } from "@ombrelay/foundation/async/job-queue";
import { readNamed } from "@ombrelay/foundation/files/look-up";
import { moveRetrying, replaceFileWhole } from "@ombrelay/foundation/files/private-files";
import { serverRoots } from "@ombrelay/foundation/layout/folder-layout";
import { errorCodeOf } from "@ombrelay/foundation/values/errors";
import { jsonText } from "@ombrelay/foundation/values/json-text";
import { isRecord } from "@ombrelay/foundation/values/plain-object";
import { digestOf, secretsMatch } from "@ombrelay/foundation/values/secrets";
import type { ServerConfig } from "../config/server-config.ts";

export {
  digestOf as hashToken,
  secretsMatch as verifyToken,
} from "@ombrelay/foundation/values/secrets";

export const TOKEN_SCOPES = ["owner", "collaborator", "viewer"] as const;

export type TokenScope = (typeof TOKEN_SCOPES)[number];

export const isTokenScope = (value: unknown): value is TokenScope =>
  (TOKEN_SCOPES as readonly unknown[]).includes(value);

/** An issued token as it is listed. */
export type IssuedToken = { id: string; scope: TokenScope; createdAt: number; label?: string };

type TokenRecord = IssuedToken & { hash: string };

/** The file as it was read, the newest record first. */
type Store = { records: TokenRecord[]; isDamaged?: true };

export type TokenService = ReturnType<typeof createTokenService>;

export function createTokenService(config: Pick<ServerConfig, "token" | "configPath">) {
  const path = serverRoots({ configPath: config.configPath }).server.tokensFile;
  const changes = createJobQueue();
  let loaded: Promise<Store> | undefined;
  /** Ids of revoked tokens, which stay revoked in this run even if the file can't be written. */
  const revoked = new Set<string>();
  /** By the tokens' digests. */
  const revocations = new Map<string, AbortController>();

  /** Read once, and again before a change; after a failure the next caller tries again. */
  function load(): Promise<Store> {
    loaded ??= readStore(path).catch((error) => {
      loaded = undefined;
      throw error;
    });
    return loaded;
  }

  /** A change takes effect only once it is on disk, so that a failed one can be retried. */
  async function save(records: TokenRecord[]) {
    const content = { schemaVersion: 1, updatedAt: Date.now(), tokens: records };
    await replaceFileWhole(path, jsonText(content));
    loaded = Promise.resolve({ records });
  }

  /**
   * The records to change, read anew: another server may have issued some since, or revoked some that
   * must not come back. A damaged file is moved aside, so that none of its tokens does either.
   */
  async function recordsToChange(): Promise<TokenRecord[]> {
    const { records, isDamaged } = await readStore(path);
    if (isDamaged) await moveRetrying(path, `${path}.${Date.now()}.damaged`);
    loaded = Promise.resolve({ records });
    return records;
  }

  return {
    async list(): Promise<IssuedToken[]> {
      const { records } = await load();
      return records.map(({ hash: _, ...listed }) => listed);
    },

    /** Issues a token. Its text is returned here once and never stored. */
    create(scope: TokenScope, { label }: { label?: string } = {}) {
      return changes.run(async (): Promise<IssuedToken & { token: string }> => {
        const records = await recordsToChange();
        const token = `zqt_${randomUUID().replaceAll("-", "")}`;
        const named = label?.trim() ? { label: label.trim() } : {};
        const issued = { id: randomUUID(), scope, createdAt: Date.now(), ...named };
        await save([{ ...issued, hash: digestOf(token) }, ...records]);
        return { ...issued, token };
      });
    },

    /** False when no token has that id. */
    revoke(id: string): Promise<boolean> {
      return changes.run(async () => {
        const isMeant = (one: TokenRecord) => one.id === id;
        const end = (record: TokenRecord) => {
          revoked.add(id);
          revocations.get(record.hash)?.abort();
        };
        const known = (await load()).records.find(isMeant);
        if (known) end(known); // also when the file can't be read or written now
        const records = await recordsToChange();
        const record = records.find(isMeant);
        if (!record) return known !== undefined;
        end(record);
        await save(records.filter((one) => one !== record));
        return true;
      });
    },

    /** Aborted when the token is revoked, for a response that can go on for days. */
    revocationOf(hash: string): AbortSignal {
      const revocation = revocations.get(hash) ?? new AbortController();
      revocations.set(hash, revocation);
      return revocation.signal;
    },

    async scopeForToken(text: string): Promise<TokenScope | undefined> {
      const token = text.trim();
      if (!token) return undefined;
      if (secretsMatch(token, config.token)) return "collaborator";
      const { records } = await load();
      const hash = digestOf(token);
      return records.find((record) => record.hash === hash && !revoked.has(record.id))?.scope;
    },
  };
}

async function readStore(path: string): Promise<Store> {
  let bytes: Uint8Array;
  try {
    bytes = await readNamed(path);
  } catch (error) {
    // Any other failure must not be read as an empty store, which the next write would make
    // permanent.
    if (errorCodeOf(error) === "ENOENT") return { records: [] };
    throw error;
  }
  try {
    const stored: unknown = JSON.parse(new TextDecoder().decode(bytes));
    const tokens = isRecord(stored) && Array.isArray(stored.tokens) ? stored.tokens : [];
    return { records: tokens.flatMap(readRecord) };
  } catch {
    return { records: [], isDamaged: true };
  }
}

function readRecord(value: unknown): TokenRecord[] {
  if (!isRecord(value)) return [];
  const { id, hash, scope, createdAt, label } = value;
  if (typeof id !== "string" || !id || typeof hash !== "string" || !hash) return [];
  if (!isTokenScope(scope)) return [];
  const issued = typeof createdAt === "number" ? createdAt : Date.now();
  const named = typeof label === "string" && label ? { label } : {};
  return [{ id, hash, scope, createdAt: issued, ...named }];
}
