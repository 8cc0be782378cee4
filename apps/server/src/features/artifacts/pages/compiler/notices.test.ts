/*
 * Writes small packages with differing licence data to a temporary folder and compares the whole
 * notices comment, so its order, spacing and merging of equal texts are all fixed here.
 */
import assert from "node:assert/strict";
import { join } from "node:path";
import { test } from "node:test";
import { temporaryFolder } from "@ombrelay/foundation/testing/temporary-folder";
import { noticesComment } from "./notices.ts";

test("each package gets a line, and each licence text is given once", async (t) => {
  const root = await temporaryFolder(t, {
    "a/package.json": '{"name":"a","version":"2.0.0","license":"MIT"}',
    "a/LICENSE.md": "The MIT License\n\nCopyright 2020 Ada\n\nPermission --> to\nuse.\n",
    "b/package.json": '{"name":"a","version":"1.0.0","license":"MIT"}',
    "b/licence": "© Bo\r\nPermission --> to use.",
    "c/package.json": '{"name":"c","license":"(MIT OR Zlib)","author":{"name":"Cy"}}',
    "d/package.json": '{"name":"d"}',
    "d/COPYING": "Copyright [yyyy] you",
  });
  // Folder b also holds a package named "a", so its line comes first by version, and the repeated
  // folder adds none.
  const folders = ["d", "c", "a", "b", "a"].map((name) => join(root, name));
  assert.equal(
    noticesComment(folders, true),
    `<!--
Third-party code in this page, and its licences.

a 1.0.0 (MIT) © Bo
a 2.0.0 (MIT) Copyright 2020 Ada
brivane-ui (MIT) Copyright (c) Brivane
c ((MIT OR Zlib)) (author: Cy)
d (UNKNOWN)

== MIT ==
Permission - -> to use.

== UNKNOWN ==
Copyright [yyyy] you

== Zlib ==
https://spdx.org/licenses/Zlib.html
-->`,
  );
  // No folder supplies a licence text here, yet the kit's MIT terms must still be given in full.
  assert.match(noticesComment([], true), /== MIT ==\nPermission is hereby granted/);
});
