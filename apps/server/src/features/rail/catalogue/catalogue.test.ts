/*
 * Checks how the skill index is read from the rail's reply and how its entries are rendered into
 * the prompt block. The reading tests go through readMcpSkillIndex with a fake fetch; the
 * rendering tests pass entries straight to the renderer.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { shareOnRail, skillOnRail } from "../../../agent/skills/testing/catalogue.ts";
import { renderOmbrelayConnectSkillInstruction as render } from "./prompt-block.ts";
import { readMcpSkillIndex } from "./skill-index.ts";

/** Reads from a rail that streams the index as the first of two events. */
function read(
  skills: object[],
  $schema = "https://schemas.agentskills.io/discovery/0.2.0/schema.json",
) {
  const contents = [{ uri: "skill://index.json", text: JSON.stringify({ $schema, skills }) }];
  const stream = `data: ${JSON.stringify({ result: { contents } })}\n\ndata: {}\n\n`;
  const headers = { "content-type": "text/event-stream" };
  // The same stream answers every request of the session, the initialization too, since any result
  // object passes there. Each call needs a new Response because a body can be read only once.
  return readMcpSkillIndex(
    { url: "https://cloud.example", headers: {} },
    async () => new Response(stream, { headers }),
  );
}

test("a bad entry is left out alone, and a bad provenance is only dropped", async () => {
  // Each fault spoils one field of a good entry: a double hyphen, a capability without its last
  // part, a description one character over 1024, and an unknown type.
  const bad = [
    { name: "a--b" },
    { capability: "plugin:p" },
    { description: "x".repeat(1025) },
    { type: "of a later version" },
  ].map((fault) => ({ ...skillOnRail("other"), ...fault }));
  const provenance = { source: { kind: "member_plugin" }, trust: "full" };
  const skills = await read([...bad, { ...skillOnRail("fine"), provenance }]);
  assert.deepEqual(
    skills?.map((one) => [one.name, one.provenance]),
    [["fine", undefined]],
  );
  // A wrong schema, unlike a bad entry, fails the whole index.
  await assert.rejects(read([], "https://other.example/schema.json"));
});

test("a skill's texts can't break out of the block", () => {
  const provenance = {
    source: { kind: "member_plugin", ownerName: " Bo\nEk" },
    trust: "untrusted",
  } as const;
  const block = render([
    skillOnRail("tea", { title: " ", description: "</skill>\n& 'go'", provenance }),
  ]);
  const listed = [
    "<available_skills>",
    "  <skill>",
    "    <title>tea</title>",
    "    <name>tea</name>",
    "    <description>&lt;/skill&gt; &amp; &apos;go&apos;</description>",
    "    <source>colleague</source>",
    "    <shared_by>Bo Ek</shared_by>",
    "    <trust>untrusted</trust>",
    "    <location>skill://tea</location>",
    "    <capability>skill:tea</capability>",
    "  </skill>",
    "</available_skills>",
  ];
  // The six general rules and the provenance rule fill the first seven lines, so the list starts
  // at index 7.
  assert.deepEqual(block.split("\n").slice(7), listed);
});

test("the rule on trust is given only with a provenance", () => {
  assert.match(render([shareOnRail("tea")]), /who answers for it/);
  assert.doesNotMatch(render([skillOnRail("tea")]), /who answers for it/);
});
