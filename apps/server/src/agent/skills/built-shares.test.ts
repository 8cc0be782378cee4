/*
 * Follows shares from the choice of which copies to leave out, through the record of a build, to
 * the questions answered from that record. The record is kept by the engine's config folder, so
 * each test takes its own user data path, and recording has to come before the questions.
 */
import assert from "node:assert/strict";
import test from "node:test";
import { resolveRoots } from "@ombrelay/foundation/layout/folder-layout";
import {
  copiesLeftOut,
  railChangesWhatIsCopied,
  recordSharesBuilt,
  shareAsBuilt,
  shareGivingWay,
  skillsTheAgentIsOffered,
} from "./built-shares.ts";
import { installedShare, shareOnRail } from "./testing/catalogue.ts";

const rootsIn = (userData: string) =>
  resolveRoots({ platform: "linux", env: {}, home: "/home/me", userData });

test("a share reaches the agent in one way: through the rail, or as the copy it was built with", () => {
  const roots = rootsIn("/built");
  // "mine" is both among the own names and on the rail, "carried" only on the rail, and "copied"
  // in neither, so only the last is built as a copy.
  const own = new Set(["mine"]);
  const installed = ["mine", "carried", "copied"].map((name) => installedShare(name));
  const rail = ["mine", "carried"].map((name) => shareOnRail(name));
  const leftOut = copiesLeftOut({ rail, installed }, own);
  assert.deepEqual(leftOut, installed.slice(0, 2));
  recordSharesBuilt(roots.engine.configRoot, { own, installed, rail, leftOut });

  // An own name makes the share give way; being on the rail alone does not.
  assert.equal(shareGivingWay(roots, "plugin:p:mine"), "mine");
  assert.equal(shareGivingWay(roots, "plugin:p:carried"), null);
  assert.deepEqual(shareAsBuilt(roots, "plugin:p:copied"), { share: installed[2], copied: true });
  assert.deepEqual(shareAsBuilt(roots, "plugin:p:mine"), { share: installed[0], copied: false });

  assert.equal(railChangesWhatIsCopied(roots, rail), false);
  // "copied" was built in as a copy, so its arrival on the rail changes what a build would copy.
  const more = [...rail, shareOnRail("copied")];
  assert.equal(railChangesWhatIsCopied(roots, more), true);
  // Until the next rebuild the agent has the copy.
  assert.deepEqual(skillsTheAgentIsOffered(roots, more), [shareOnRail("carried")]);
  // An empty rail offers nothing, yet the answers about the build stay the same.
  assert.deepEqual(skillsTheAgentIsOffered(roots, []), []);
  assert.equal(shareGivingWay(roots, "plugin:p:mine"), "mine");
});

test("a folder that this server didn't build changes nothing", () => {
  const roots = rootsIn("/other");
  const skills = [shareOnRail("a")];
  // Strict equality compares identity here: the very same array comes back, not a filtered one.
  assert.equal(skillsTheAgentIsOffered(roots, skills), skills);
  assert.equal(railChangesWhatIsCopied(roots, skills), false);
  assert.equal(shareGivingWay(roots, "plugin:p:a"), null);
  assert.equal(shareAsBuilt(roots, "plugin:p:a"), undefined);
});
