/*
 * Checks how skill names are compared and which skills yield when two have the same name. The
 * helpers build index entries for the rail and installed copies, which the tests pair by
 * capability. The last test relies on a record that the module keeps per folder, so its calls
 * depend on their order.
 */
import assert from "node:assert/strict";
import test from "node:test";
import {
  clashingPlugin,
  foldSkillName,
  type InstalledShareSkill,
  railSkillNames,
  recordSkillsLeftOut,
  type SkillIndexEntry,
  sharesGivingWay,
  sharesTheRailCarries,
  skillsLeftOutChanged,
} from "./names.ts";

const onRail = (name: string, rest: Partial<SkillIndexEntry> = {}): SkillIndexEntry => ({
  name,
  type: "skill-md",
  description: "",
  url: `skill://${name}`,
  capability: `skill:${name}`,
  ...rest,
});
/**
 * The member_plugin provenance is what makes an entry a share, so it lands in shares and not in
 * org.
 */
const shared = (name: string, capability: string) =>
  onRail(name, {
    capability,
    provenance: { source: { kind: "member_plugin" }, trust: "untrusted" },
  });
const installed = (name: string, capability: string): InstalledShareSkill => ({
  capability,
  name,
  description: "",
  file: `/plugins/${name}/SKILL.md`,
});

test("names clash in any letter case, width or ligature, but not with look-alikes", () => {
  const { org } = railSkillNames([onRail("strasse-office", { pluginName: "Desk" })]);
  for (const name of ["STRASSE-Office", "straße-oﬃce", "ｓｔｒａｓｓｅ-office"]) {
    assert.equal(clashingPlugin(name, org), "Desk", name);
  }
  assert.equal(clashingPlugin("strаsse-office", org), null); // with a Cyrillic а
});

test("a clash names the plugin, or the marketplace of a skill that was added alone", () => {
  const { org, shares } = railSkillNames([
    onRail("go", { pluginName: "GO", marketplaceName: "Library" }),
    onRail("Go", { pluginName: "Later" }),
    onRail("bare"),
    shared("notes", "plugin:p:1"),
  ]);
  // "Go" folds to the key of "go", and the first entry keeps it, so "Later" is absent. The plugin
  // "GO" has the skill's own name, hence "Library".
  assert.deepEqual(Object.fromEntries(org), { go: "Library", bare: "" });
  assert.deepEqual(shares, [shared("notes", "plugin:p:1")]);
});

test("both halves of a share give way together, whichever has the name", () => {
  const rail = [shared("my-notes", "p:1"), shared("b", "p:2"), shared("c", "p:3")];
  const copies = [installed("my_notes", "p:1"), installed("own", "p:2"), installed("c", "p:3")];
  const shares = { rail, installed: [...copies, installed("d", "p:4")] };
  // "my-notes" hits the rail half of p:1 and "own" the installed half of p:2. Each takes its other
  // half along, though that one is named differently.
  const givingWay = sharesGivingWay(shares, new Set(["my-notes", "own"].map(foldSkillName)));
  assert.deepEqual(givingWay, { rail: rail.slice(0, 2), installed: copies.slice(0, 2) });
  // Of the copies that stay, "c" has a rail entry with its capability and "d" has none.
  assert.deepEqual(sharesTheRailCarries(shares, givingWay.installed), [copies[2]]);
  assert.deepEqual(sharesTheRailCarries({ ...shares, rail: [] }, givingWay.installed), []);
});

test("what was left out is compared in any order, and only for a folder that was built", () => {
  // Nothing has been recorded for this folder yet, so there is nothing to differ from.
  assert.equal(skillsLeftOutChanged("/engine", ["a"]), false);
  recordSkillsLeftOut("/engine", ["a", "b"]);
  assert.equal(skillsLeftOutChanged("/engine", ["b", "a"]), false);
  assert.equal(skillsLeftOutChanged("/engine", ["a"]), true);
  // Repeats count: a second "b" makes the list differ from the recorded one.
  assert.equal(skillsLeftOutChanged("/engine", ["a", "b", "b"]), true);
});
