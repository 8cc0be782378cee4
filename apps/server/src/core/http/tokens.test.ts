/*
 * Runs the token service against real files in temporary folders. Each `start()` builds a service
 * with its own memory over the same file, so a second call stands for a restart or for another
 * server. Comparing the running service with a fresh one separates what is held in memory from
 * what reached the disk. Several tests damage, replace or move the file between calls to reach the
 * failure paths.
 */
import assert from "node:assert/strict";
import { mkdir, mkdtemp, readdir, readFile, rename, rm, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { type TestContext, test } from "node:test";
import { createTokenService, hashToken, type TokenScope } from "./tokens.ts";

delete process.env["OMBRELAY_TOKEN_STORE"];

async function folder(t: TestContext, stored?: unknown) {
  const path = await mkdtemp(join(tmpdir(), "tokens-"));
  t.after(() => rm(path, { recursive: true, force: true }));
  const file = join(path, "tokens.json");
  if (stored !== undefined) await writeFile(file, JSON.stringify(stored));
  const config = { token: "the client's token", configPath: join(path, "server.json") };
  return { path, file, start: () => createTokenService(config) };
}

const record = (token: string, scope: string, more = {}) => ({
  id: `id of ${token}`,
  hash: hashToken(token),
  scope,
  createdAt: 1,
  ...more,
});

test("an issued token works until it is revoked, also after a restart", async (t) => {
  const { file, start } = await folder(t);
  const tokens = start();
  const older = await tokens.create("viewer", { label: "  Reading room " });
  // A label of blanks trims to nothing and is left out of the record.
  const { label, ...newer } = await tokens.create("owner", { label: " " });
  // A UUID has 36 characters; without its four hyphens 32 remain after the prefix.
  assert.match(older.token, /^zqt_[^-]{32}$/);
  assert.equal(label, undefined);

  const restarted = start();
  assert.equal(await restarted.scopeForToken(` ${older.token} `), "viewer");
  // Newest first, as each new record is put in front. The token's text is dropped because a
  // listing never contains it.
  const listed = [newer, older].map(({ token: _, ...shown }) => shown);
  assert.deepEqual(await restarted.list(), listed);
  assert.equal(older.label, "Reading room");

  assert.equal(await restarted.revoke(older.id), true);
  assert.equal(await restarted.revoke(older.id), false);
  assert.equal(await restarted.scopeForToken(older.token), undefined);
  // The service above could answer from memory; a fresh one shows that the file lost the record
  // too.
  assert.equal(await start().scopeForToken(older.token), undefined);
  assert.ok(!(await readFile(file, "utf8")).includes(newer.token));
});

test("two servers on one file keep each other's tokens, and none comes back that one has revoked", async (t) => {
  const { start } = await folder(t);
  const [one, other] = [start(), start()];
  const revoked = await one.create("viewer");
  // This also fills the other server's memory with the token about to be revoked. Its later
  // `create` must read the file anew, or it would write that token back and drop `kept`.
  assert.equal((await other.list()).length, 1);
  await one.revoke(revoked.id);
  const kept = await one.create("viewer");
  const last = await other.create("viewer");
  const ids = (await start().list()).map(({ id }) => id);
  assert.deepEqual(ids, [last.id, kept.id]);
});

test("the server's own token is a collaborator's, whatever the file says", async (t) => {
  // The same text is stored as an owner's, but the configured token is compared before the file is
  // consulted.
  const { start } = await folder(t, { tokens: [record("the client's token", "owner")] });
  assert.equal(await start().scopeForToken("the client's token"), "collaborator");
  assert.equal(await start().scopeForToken("another"), undefined);
  assert.equal(await start().scopeForToken(" "), undefined);
});

test("records that say too little are left out, and gone with the next change", async (t) => {
  const kept = record("a", "viewer", { label: "A" });
  const { createdAt: _, ...undated } = record("b", "owner", { label: "" });
  // An unknown scope, an empty hash and two values that are no records: each is skipped alone,
  // without spoiling its neighbours.
  const useless = [record("c", "admin"), { ...record("d", "owner"), hash: "" }, "e", null];
  const { file, start } = await folder(t, { tokens: [...useless, kept, undated] });
  const tokens = start();
  const before = Date.now();
  const [first, second] = await tokens.list();
  assert.deepEqual(first, { id: "id of a", scope: "viewer", createdAt: 1, label: "A" });
  // A missing date becomes the time of reading, and an empty label is dropped.
  assert.ok(second && second.createdAt >= before && !("label" in second));
  // Revoking rewrites the file from the readable records, so the four useless entries vanish along
  // with `b`.
  await tokens.revoke("id of b");
  const stored = JSON.parse(await readFile(file, "utf8"));
  assert.deepEqual([stored.schemaVersion, stored.tokens], [1, [kept]]);
});

test("a store that can't be read is not an empty one: the next request tries again", async (t) => {
  const { file, start } = await folder(t);
  // A folder in the file's place makes reading fail with something other than ENOENT, the one
  // error that counts as an empty store.
  await mkdir(file);
  const tokens = start();
  await assert.rejects(tokens.scopeForToken("a"), { code: "EISDIR" });
  await assert.rejects(tokens.create("owner"), { code: "EISDIR" });
  await rm(file, { recursive: true });
  await writeFile(file, JSON.stringify({ tokens: [record("a", "viewer")] }));
  // The same service recovers, since a failed load is forgotten instead of being kept as the
  // answer.
  assert.equal(await tokens.scopeForToken("a"), "viewer");
});

test("a damaged file is kept aside when a new one is written", async (t) => {
  const { path, file, start } = await folder(t);
  await writeFile(file, '{"tokens": [');
  const tokens = start();
  assert.deepEqual(await tokens.list(), []);
  // Listing only reads; the damaged file is moved when a change is about to write.
  assert.deepEqual(await readdir(path), ["tokens.json"]);
  const { token } = await tokens.create("viewer");
  assert.equal(await start().scopeForToken(token), "viewer");
  const aside = (await readdir(path)).filter((name) => name !== "tokens.json");
  assert.equal(aside.length, 1);
  assert.equal(await readFile(join(path, aside[0]!), "utf8"), '{"tokens": [');
});

test("changes asked for together are all kept", async (t) => {
  const { start } = await folder(t, { tokens: [record("old", "owner")] });
  const tokens = start();
  const scopes: TokenScope[] = ["owner", "collaborator", "viewer"];
  // These six are queued before the revocation below. If they overlapped, each would read the same
  // old file and overwrite the others' tokens.
  const changes = scopes.flatMap((scope) => [tokens.create(scope), tokens.create(scope)]);
  const [revoked, ...issued] = await Promise.all([tokens.revoke("id of old"), ...changes]);
  assert.equal(revoked, true);
  const listed = (await start().list()).map(({ id }) => id);
  assert.deepEqual(listed, issued.map(({ id }) => id).reverse());
});

test("a revocation that could not be written holds for this run, and can be repeated", async (t) => {
  const { path, start } = await folder(t, { tokens: [record("a", "owner")] });
  const tokens = start();
  // Loads the record into memory, where `revoke` can find it and mark its id before it touches the
  // unreadable file.
  await tokens.list();
  const away = `${path}-away`;
  t.after(() => rm(away, { recursive: true, force: true }));
  await rename(path, away);
  // With a plain file where the folder was, reading fails on POSIX systems with ENOTDIR. A folder
  // merely missing would give ENOENT, pass for an empty store and let the revocation resolve.
  await writeFile(path, "in the way");
  await assert.rejects(tokens.revoke("id of a"));
  // The record is still in the loaded store; the set of revoked ids is what hides it.
  assert.equal(await tokens.scopeForToken("a"), undefined);
  await rm(path);
  await rename(away, path);
  // The restored file still holds the record, so the second attempt finds and removes it.
  assert.equal(await tokens.revoke("id of a"), true);
  assert.deepEqual(await start().list(), []);
});
