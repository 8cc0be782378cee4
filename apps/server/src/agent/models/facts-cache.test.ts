/*
 * Checks that stored model facts count only for the organisation that the app is bound to. Each
 * test gets its own temporary server, and binding and storing write to the same settings document,
 * so the order of the calls is what is tested.
 */
import assert from "node:assert/strict";
import { type TestContext, test } from "node:test";
import { writeOmbrelayAppConfig } from "../../core/state/settings-documents.ts";
import { temporaryServer } from "../../core/state/testing/temporary-server.ts";
import { readBrivaneModelFacts, setBrivaneModelFacts } from "./facts-cache.ts";

async function createFixture(t: TestContext) {
  const { config } = await temporaryServer(t);
  return {
    bindTo: (brivaneOrgId: string) =>
      writeOmbrelayAppConfig(config, (current) => ({ ...current, brivaneOrgId })),
    store: (organization: string, models: unknown[]) =>
      setBrivaneModelFacts(config, organization, models),
    known: async () => [...(await readBrivaneModelFacts(config)).keys()],
  };
}

test("an organisation's models are known while the app is bound to it", async (t) => {
  const { bindTo, store, known } = await createFixture(t);
  await store("org-a", [{ id: "a" }]);
  // With no organisation bound the list is stored, but reading compares "org-a" with null and
  // gives nothing. Binding afterwards makes it known without another fetch.
  assert.deepEqual(await known(), []);
  await bindTo(" org-a ");
  assert.deepEqual(await known(), ["a"]);
  await bindTo("org-b");
  assert.deepEqual(await known(), []);
});

test("a former organisation's list that comes late replaces nothing", async (t) => {
  const { bindTo, store, known } = await createFixture(t);
  await bindTo("org-b");
  await store("org-b", [{ id: "b" }]);
  await store("org-a", [{ id: "a" }]);
  // The late call leaves the document as it was, so the list of "org-b" survives.
  assert.deepEqual(await known(), ["b"]);
});
