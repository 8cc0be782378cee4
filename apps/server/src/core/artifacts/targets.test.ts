/*
 * Runs the naming rules on made-up paths, without touching the disk. Each row names a rule, a path
 * and either a refusal code or the expected root and relative path.
 */
import assert from "node:assert/strict";
import { resolve } from "node:path";
import { test } from "node:test";
import { isArtifactId, resolvePublishFolder, resolvePublishTarget } from "./targets.ts";

const roots = ["/w", "/w/sub"];

// Both roots hold /w/sub/a/p.jsx, and the deeper one wins. A root itself is refused as a file but
// accepted as a folder, and /wide only shares its first letters with /w.
for (const [rule, path, expected] of [
  [resolvePublishTarget, " docs/../P.HTML ", ["/w", "P.HTML"]],
  [resolvePublishTarget, "/w/sub/a/p.jsx", ["/w/sub", "a/p.jsx"]],
  [resolvePublishTarget, " ", "invalid_path"],
  [resolvePublishTarget, "a\0.html", "invalid_path"],
  [resolvePublishTarget, "/w", "outside_workspace"],
  [resolvePublishTarget, "/wide/notes.txt", "outside_workspace"],
  [resolvePublishTarget, "../p.html", "outside_workspace"],
  [resolvePublishTarget, "p.html.txt", "not_html"],
  [resolvePublishFolder, "/w/sub", ["/w/sub", ""]],
  [resolvePublishFolder, "..", "outside_workspace"],
] as const) {
  test(`${rule.name} of ${JSON.stringify(path)} gives ${expected}`, () => {
    const result = rule({ path, directory: "/w", roots });
    if (typeof expected === "string") return assert.equal(!result.ok && result.code, expected);
    assert.ok(result.ok);
    const { root, relative } = result.target;
    // Resolved because Windows puts a drive before /w.
    assert.deepEqual([root, relative], [resolve(expected[0]), expected[1]]);
  });
}

test("only a UUID is an artifact's id", () => {
  assert.ok(isArtifactId(" 0F8FAD5B-D9CB-469F-A165-70867728950E "));
  assert.ok(!isArtifactId("short_id-1"));
});
