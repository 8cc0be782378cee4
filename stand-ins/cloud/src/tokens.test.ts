/*
 * Checks the token store against a real file. Nearly every step calls createTokens anew, so a
 * sign-in can be found or ended only through what was saved.
 */
import assert from "node:assert/strict";
import { mkdtempDisposable, readFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { test } from "node:test";
import { createTokens } from "./tokens.ts";

test("a sign-in and its end outlive the cloud, in a file that holds no token", async () => {
  await using folder = await mkdtempDisposable(join(tmpdir(), "tokens-"));
  const file = join(folder.path, "sign-ins.json");
  const signedIn = { id: "one", sub: "member-1" };
  const token = createTokens(file).issue("refresh", signedIn, 60_000);
  assert.ok(!(await readFile(file, "utf8")).includes(token));
  assert.deepEqual(createTokens(file).find("refresh", token), signedIn);
  assert.equal(createTokens(file).find("access", token), undefined);
  // Matching goes by the sign-in's id, so a store that never issued the token can still end it.
  createTokens(file).end(signedIn);
  assert.equal(createTokens(file).find("refresh", token), undefined);
});
