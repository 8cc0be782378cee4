/*
 * Builds the library's map of files and checks it against itself. The manifest must account for
 * the map's keys, font and KaTeX styles may address only files in the map, and packages must bring
 * licence text.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { libraryFiles } from "./library.ts";

test("the library is one flat folder that holds whatever its manifest and stylesheets name", () => {
  const files = libraryFiles();
  const text = (name: string) => String(files.get(name)?.());
  const listed: string[] = JSON.parse(text("manifest.json")).files.map(
    ({ file }: { file: string }) => file,
  );
  assert.deepEqual(new Set([...listed, "manifest.json", "LICENSES.txt"]), new Set(files.keys()));
  for (const name of listed) assert.match(name, /^[a-z0-9][\w.-]*$/i);
  for (const name of listed.filter((file) => /^(font-.*|katex)\.css$/.test(file))) {
    const fonts = Array.from(text(name).matchAll(/url\(([^)]+)\)/g), ([, font = ""]) => font);
    assert.ok(fonts.length > 0 && fonts.every((font) => files.has(font)), name);
  }
  // The heading alone is far shorter than 300 characters, so a package without a licence file
  // fails.
  for (const section of text("LICENSES.txt")
    .split(/^== (?=\S+ \d)/m)
    .slice(1)) {
    assert.ok(section.length > 300, `No licence text for ${section}`);
  }
});
