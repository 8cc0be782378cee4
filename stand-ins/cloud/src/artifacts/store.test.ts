/*
 * Publishes pages through the real upload check and store, then tries as owner and as colleague
 * what the rules in the page allow. One test goes through the four rules, the other through
 * several versions of one page.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { createFaults } from "../faults.ts";
import { MEMBERS } from "../members.ts";
import { createArtifactStore } from "./store.ts";
import { uploadOf } from "./upload.ts";

const [ada, bo] = MEMBERS;

/**
 * Returns a function that publishes to one store. The key and the caller are the same each time,
 * so a second call makes a new version, not another page.
 */
function storeWith(faults = "") {
  const store = createArtifactStore({ origin: "http://console", faults: createFaults(faults) });
  return (rules: object) => {
    const html = `<script type="application/json" id="brivane-data">${JSON.stringify(rules)}</script>`;
    const body = {
      pathKey: "a".repeat(64),
      title: "Page",
      contentType: "text/html",
      contentBase64: btoa(html),
    };
    return store.publish({ member: ada, organization: ada.organizations[1]! }, uploadOf(body), {
      isMoved: false,
    }).artifact;
  };
}

test("a colleague may do with records what the page's rules say", () => {
  const seed = [{ by: "ada" }];
  for (const [rule, sees, adds, changes] of [
    ["everyone", 1, true, true],
    ["own", 1, true, false],
    ["owner", 1, false, false],
    ["private", 0, true, false],
  ] as const) {
    // A new store for each rule, so that no earlier records or rules carry over. The seed belongs
    // to Ada, who publishes.
    const { records } = storeWith()({ notes: { rule, seed, one: true } });
    const { key } = records.list(ada, "notes")[0]!;
    const expect = (isAllowed: boolean) => (isAllowed ? assert.doesNotThrow : assert.throws);
    assert.equal(records.list(bo, "notes").length, sees, rule);
    expect(adds)(() => records.add(bo, "notes", {}), rule);
    // The second attempt fails under every rule: under `owner` because Bo may not add at all,
    // elsewhere because `one` is set.
    assert.throws(() => records.add(bo, "notes", {}), rule);
    expect(changes)(() => records.change(bo, "notes", key, {}), rule);
  }
});

test("a new version keeps the records, seeds nothing twice and can't open what is private", () => {
  const publish = storeWith("max-bytes=200");
  const rules = { votes: { rule: "private", seed: [{}] } };
  const { id } = publish(rules);
  assert.throws(() => publish({ votes: "own" }), { code: "private_cannot_loosen" });
  assert.throws(() => publish({ Votes: "some" }), { code: "invalid_data_rules" });
  // The page is 271 bytes long, over the limit of 200. Its rule is invalid as well, so the code
  // also shows that size is checked before the rules are read.
  assert.throws(() => publish({ votes: "p".repeat(200) }), { code: "artifact_too_large" });
  const again = publish(rules);
  // Version 2 shows that the three refused attempts counted for nothing, and the single record
  // that the seed wasn't added again.
  assert.deepEqual([again.id, again.version, again.records.list(ada, "votes").length], [id, 2, 1]);
});
