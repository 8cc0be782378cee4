/*
 * Checks which real paths `ownPlaces` and `workspacePlaces` return, and how `areaOf` assigns a
 * path to the workspace, the scratch folder or the inbox. The first two tests each make a disk of
 * their own and remove it even when an assertion fails. The last group works on plain path
 * strings.
 */
import assert from "node:assert/strict";
import { rename, symlink } from "node:fs/promises";
import { join } from "node:path";
import { test } from "node:test";
import {
  keptInboxDirFor,
  scratchDirFor,
  scratchWording,
} from "../../agent/environment/scratch-and-inbox.ts";
import { type Areas, areaOf, areasFor } from "../present/areas.ts";
import { createMemberDisk } from "../testing/member-disk.ts";
import { ownPlaces, workspacePlaces } from "./own-places.ts";

test("a chat owns its folder, its project's others, what was added to it, and what the app keeps for it", async () => {
  const disk = await createMemberDisk();
  try {
    const { a, b, env, roots } = disk;
    await disk.setProjects({ [a]: [b] });
    const added = join(disk.home, "docs");
    const copies = join(roots.agent.copies, "one");
    const [scratch, inbox] = [scratchDirFor(a, env), keptInboxDirFor(a, env)];
    const skills = [env.OMBRELAY_ENGINE_SKILLS_ROOT, env.OMBRELAY_PLUGIN_SKILLS_ROOT];
    const places = await ownPlaces(a, env, [added], copies);
    // The order counts here, with the chat's own folder first.
    assert.deepEqual(places, [a, b, added, copies, scratch, inbox, ...skills]);
    // An empty environment adds no scratch folder, inbox or skills, so only the folder itself is
    // left.
    assert.deepEqual(await ownPlaces(b, {}), [b]);

    assert.equal(scratchWording(a, env), scratch);
    assert.match(scratchWording(a, {}), /^the system temp directory \(.+\)$/);
    const areas = areasFor(a, scratch, env);
    assert.equal(areaOf(areas, join(a, ".opencode", "ombrelay", "inbox", "x")), "inbox");
    assert.equal(areaOf(areas, join(inbox ?? "", "x")), "inbox");
  } finally {
    await disk.remove();
  }
});

test("a project whose folder was moved, with a link in its place, keeps its scratch folder and inbox", async () => {
  const disk = await createMemberDisk();
  try {
    const { a, env } = disk;
    await disk.setProjects({ [a]: [] });
    // Taken before the move, as the values that the same path must still give when it has become a
    // link.
    const kept = [scratchDirFor(a, env), keptInboxDirFor(a, env) ?? ""];
    const moved = `${a} moved`;
    await rename(a, moved);
    await symlink(moved, a, "junction");
    assert.deepEqual([scratchDirFor(a, env), keptInboxDirFor(a, env)], kept);
    for (const places of [await ownPlaces(a, env), await workspacePlaces(env)]) {
      // The difference holds the expected places that are absent. Further places may be returned,
      // but none of these may be missing.
      assert.deepEqual(new Set([moved, ...kept]).difference(new Set(places)), new Set());
    }
  } finally {
    await disk.remove();
  }
});

// Where one area contains the other, the inner one wins: `/tmp/w/x` lies in both `/tmp` and
// `/tmp/w` and belongs to the workspace. Where both are the same folder, scratch wins.
for (const { workspace, scratch, path, area } of [
  { workspace: "/w", scratch: "/w/scratch", path: "/w/scratch/x", area: "scratch" },
  { workspace: "/tmp/w", scratch: "/tmp", path: "/tmp/w/x", area: "workspace" },
  { workspace: "/w", scratch: "/w", path: "/w/x", area: "scratch" },
  { workspace: "/w", scratch: "/s", path: "/x", area: undefined },
]) {
  test(`with ${scratch} as scratch of ${workspace}, ${path} is in ${area ?? "no area"}`, () => {
    const areas: Areas = { workspace, scratch, inbox: `${workspace}/inbox`, agentInbox: undefined };
    assert.equal(areaOf(areas, path), area);
  });
}
