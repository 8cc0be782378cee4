/*
 * Runs the import rules over the repository's own imports, which are read once when the module
 * loads and shared by the first three tests. The last two feed made-up paths and sources to the
 * same functions, so that a rule that lets everything through would show. None of those files has
 * to exist, since the functions they call work on paths and text alone.
 */
import assert from "node:assert/strict";
import { join } from "node:path";
import { test } from "node:test";
import { allImports, fileOf, findCycles, importsOf, judgeImport } from "./import-directions.ts";

const imports = allImports(join(import.meta.dirname, ".."));

test("every import goes the allowed way", () => {
  // An empty list would pass the check below, for instance after a wrong root folder.
  assert.ok(imports.length > 0);
  const refused = imports.flatMap((one) => {
    const why = judgeImport(one);
    return why ? [`${one.file} imports ${one.specifier}: ${why}`] : [];
  });
  assert.deepEqual(refused, []);
});

test("no shipped files import each other in a cycle", () => {
  assert.deepEqual(findCycles(imports.filter(({ file }) => !file.startsWith("stand-ins/"))), []);
});

test("engine plugins reach nothing but the runtime's own modules, zod and files of this repository", () => {
  const byFile = Map.groupBy(imports, ({ file }) => file);
  const reached = new Set([...byFile.keys()].filter((file) => file.includes("/opencode-plugins/")));
  const foreign: string[] = [];
  // A Set also iterates over what is added meanwhile, so helpers of helpers are visited too.
  // Adding a file twice changes nothing, so imports in a circle come to an end.
  for (const file of reached) {
    for (const one of byFile.get(file) ?? []) {
      // Types are gone at run time.
      if (one.typeOnly) continue;
      const target = fileOf(one);
      if (target) reached.add(target);
      else if (!/^node:|^zod$/.test(one.specifier))
        foreign.push(`${file} imports ${one.specifier}`);
    }
  }
  assert.deepEqual(foreign, []);
});

test("a forbidden direction is noticed", () => {
  const server = "apps/server/src";
  for (const [file, specifier, allowed] of [
    [`${server}/core/http/a.ts`, "../../agent/skills/b.ts", false],
    [`${server}/agent/skills/a.ts`, "../../core/http/b.ts", true],
    [`${server}/engine/hosting/a.ts`, "../../start/b.ts", false],
    [`${server}/unlisted/a.ts`, "../core/http/b.ts", false],
    [`${server}/core/http/a.ts`, "cloud-stand-in", false],
    [`${server}/routes/a.ts`, "../../../../packages/foundation/src/a.ts", false],
    ["packages/foundation/src/a.ts", "ombrelay-server", false],
    ["apps/desktop/shell/windows/a.ts", "../start/b.ts", false],
    ["apps/desktop/shell/start/a.ts", "../windows/b.ts", true],
  ] as const) {
    assert.equal(judgeImport({ file, specifier }) === undefined, allowed, `${file} ${specifier}`);
  }
});

test("a cycle is noticed, also one closed by a type or a dynamic import", () => {
  const files = {
    "a.ts": 'import {\n  b,\n} from "./b.ts";',
    "b.ts": 'await import("./c.ts");',
    "c.ts": 'import type { A } from "./a.ts";',
    "d.ts": 'export { a } from "./a.ts";',
  };
  const all = Object.entries(files).flatMap(([file, text]) =>
    importsOf(text).map((one) => ({ file, ...one })),
  );
  // d.ts leads into the cycle without being part of it, and a.ts has been visited by then, so the
  // cycle is listed once.
  assert.deepEqual(findCycles(all), [["a.ts", "b.ts", "c.ts", "a.ts"]]);
});
