/*
 * Runs `missingFilesNote` on one written file at a time against a fixed list of published paths,
 * and compares the addresses in the note's brackets with the expected ones, order included.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { missingFilesNote } from "./missing-files.ts";

const PUBLISHED = ["index.html", "de/index.html", "pictures/Kühler Blick.png", "a&b.png"];

// In the row with site.css, `harmOf` gives 2 to the stylesheet, 1 to lamp.png and 0 to the icon
// and fonts, so the fonts fall under the "…".
for (const [path, text, missing] of [
  [
    "index.html",
    '<img src="../Pictures/lamp.png"><a href="flyer.pdf">',
    "../Pictures/lamp.png, flyer.pdf",
  ],
  ["index.html", '<img src="pictures/kühler blick.png">', "pictures/kühler blick.png"],
  ["index.html", '<p style="background: url(lamp.png)">', "lamp.png"],
  ["css/main.css", "p { background: url(pictures/lamp.png) }", "pictures/lamp.png"],
  [
    "index.html",
    '<link rel="icon" href="favicon.ico"><style>@font-face { src: url(a.woff), url(a.ttf) }</style><img src="lamp.png"><link rel="stylesheet" href="site.css">',
    "site.css, lamp.png, favicon.ico, …",
  ],
  [
    "de/index.html",
    `<img src="../pictures/K%C3%BChler Blick.png"><img src="${"../pictures/Kühler Blick.png".normalize("NFD")}"><img src="../a&amp;b.png">`,
  ],
  [
    "index.html",
    '<a href="de/"><a href="de/index.html?a#b"><a href="#c.png"><a href="/a/lib/x.js">',
  ],
  ["index.html", '<base href="https://example.test/"><img src="lamp.png">'],
] as const) {
  test(`${path}: ${text} lacks ${missing ?? "nothing"}`, () => {
    const note = missingFilesNote([{ kind: path.split(".")[1]!, path, text }], PUBLISHED);
    // A row without a third entry expects undefined, which is also what the failed match gives
    // when there is no note.
    assert.equal(/\((.*)\), so nobody/.exec(note ?? "")?.[1], missing);
  });
}
