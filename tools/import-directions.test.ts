import assert from "node:assert/strict";
import { join } from "node:path";
import { test } from "node:test";
import { allImports, importsOf, judgeImport } from "./import-directions.ts";

const imports = allImports(join(import.meta.dirname, ".."));

test("every import goes the allowed way", () => {
  assert.ok(imports.length > 0);
  const refused = imports.flatMap((one) => {
    const why = judgeImport(one);
    return why ? [`${one.file} imports ${one.specifier}: ${why}`] : [];
  });
  assert.deepEqual(refused, []);
});

test("engine plugins reach nothing but the runtime's own modules and files of this repository", () => {
  const byFile = Map.groupBy(imports, ({ file }) => file);
  const seen = new Set<string>();
  const waiting = [...byFile.keys()].filter((file) => file.includes("/opencode-plugins/"));
  const foreign: string[] = [];
  for (let file = waiting.pop(); file; file = waiting.pop()) {
    if (seen.has(file)) continue;
    seen.add(file);
    for (const { specifier } of byFile.get(file) ?? []) {
      const shared = /^@ombrelay\/(foundation|types|skills)\/(.+)$/.exec(specifier);
      if (specifier.startsWith(".")) waiting.push(join(file, "..", specifier));
      else if (shared) waiting.push(`packages/${shared[1]}/src/${shared[2]}.ts`);
      else if (!specifier.startsWith("node:")) foreign.push(`${file} imports ${specifier}`);
    }
  }
  assert.deepEqual(foreign, []);
});

test("a forbidden direction is noticed, a type is not", () => {
  const server = "apps/server/src";
  for (const [file, specifier, allowed] of [
    [`${server}/http/a.ts`, "../state/b.ts", false],
    [`${server}/state/a.ts`, "../http/b.ts", true],
    [`${server}/engine/api/a.ts`, "../hosting/b.ts", false],
    [`${server}/unlisted/a.ts`, "../http/b.ts", false],
    [`${server}/http/a.ts`, "cloud-stand-in", false],
    ["packages/foundation/src/a.ts", "ombrelay-server", false],
    [`${server}/http/a.ts`, "../../../../packages/foundation/src/a.ts", false],
  ] as const) {
    assert.equal(judgeImport({ file, specifier }) === undefined, allowed, `${file} ${specifier}`);
  }
  const text = 'import type { A } from "a";\nimport {\n  b,\n} from "b";\nawait import("c");';
  assert.deepEqual(importsOf(text), ["b", "c"]);
});
