/*
 * Checks the name rules on small hand-made catalogues: which spellings count as one name, which
 * label a clash shows, and which shares give way to the member's own skills. The last test relies
 * on a record that is kept by engine folder for the whole process, so its calls must stay in their
 * order.
 */
import assert from "node:assert/strict";
import test from "node:test";
import {
  clashingPlugin,
  foldSkillName,
  railSkillNames,
  recordSkillsLeftOut,
  sharesGivingWay,
  sharesTheRailCarries,
  skillsLeftOutChanged,
} from "./names.ts";
import { installedShare, shareOnRail, skillOnRail } from "./testing/catalogue.ts";

test("names clash in any letter case, width or ligature, but not with look-alikes", () => {
  const { org } = railSkillNames([skillOnRail("strasse-office", { pluginName: "Desk" })]);
  // NFKC turns the ligature and the wide letters into plain ones, and upper-casing turns ß into
  // SS, so all three fold to strasse-office.
  for (const name of ["STRASSE-Office", "straße-oﬃce", "ｓｔｒａｓｓｅ-office"]) {
    assert.equal(clashingPlugin(name, org), "Desk", name);
  }
  assert.equal(clashingPlugin("strаsse-office", org), null); // with a Cyrillic а
});

test("a clash names the plugin, or the marketplace of a skill that was added alone", () => {
  // The plugin GO folds to the skill's own name, so the marketplace is the label. The second Go
  // comes too late to replace it.
  const { org, shares } = railSkillNames([
    skillOnRail("go", { pluginName: "GO", marketplaceName: "Library" }),
    skillOnRail("Go", { pluginName: "Later" }),
    skillOnRail("bare"),
    shareOnRail("notes", "plugin:p:1"),
  ]);
  assert.deepEqual(Object.fromEntries(org), { go: "Library", bare: "" });
  assert.deepEqual(shares, [shareOnRail("notes", "plugin:p:1")]);
});

test("both halves of a share give way together, whichever has the name", () => {
  // p:1 gives way by its rail name and p:2 by its installed name. p:3 matches neither way, so its
  // copy is the one that counts as carried.
  const rail = [shareOnRail("my-notes", "p:1"), shareOnRail("b", "p:2"), shareOnRail("c", "p:3")];
  const copies = [
    installedShare("my_notes", "p:1"),
    installedShare("own", "p:2"),
    installedShare("c", "p:3"),
  ];
  const shares = { rail, installed: [...copies, installedShare("d", "p:4")] };
  const givingWay = sharesGivingWay(shares, new Set(["my-notes", "own"].map(foldSkillName)));
  assert.deepEqual(givingWay, { rail: rail.slice(0, 2), installed: copies.slice(0, 2) });
  assert.deepEqual(sharesTheRailCarries(shares, givingWay.installed), [copies[2]]);
  assert.deepEqual(sharesTheRailCarries({ ...shares, rail: [] }, givingWay.installed), []);
});

test("what was left out is compared in any order, and only for a folder that was built", () => {
  assert.equal(skillsLeftOutChanged("/engine", ["a"]), false);
  recordSkillsLeftOut("/engine", ["a", "b"]);
  assert.equal(skillsLeftOutChanged("/engine", ["b", "a"]), false);
  assert.equal(skillsLeftOutChanged("/engine", ["a"]), true);
  assert.equal(skillsLeftOutChanged("/engine", ["a", "b", "b"]), true);
});
