/*
 * Writes small plugin modules into a temporary folder and loads them through the real
 * `loadPlugins`, so importing, hook order, tool wrapping and failure handling are tested together.
 * The folder is shared by the tests, which keep apart by using different file names. The table at
 * the end checks how package names are read, without installing anything.
 */
import assert from "node:assert/strict";
import { mkdtemp, rm, utimes, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { after, before, test } from "node:test";
import { pathToFileURL } from "node:url";
import { createTestContext } from "../tools/fixture-context.ts";
import { loadPlugins } from "./host.ts";
import { readPackageSpec } from "./modules.ts";

let folder: string;
before(async () => {
  folder = await mkdtemp(join(tmpdir(), "plugins-"));
});
after(() => rm(folder, { recursive: true }));

async function plugin(name: string, text: string) {
  const file = join(folder, name);
  await writeFile(file, text);
  return file;
}

const load = (specs: Parameters<typeof loadPlugins>[0]["specs"]) =>
  loadPlugins({
    specs,
    client: {},
    directory: folder,
    worktree: "/",
    serverUrl: "http://127.0.0.1",
    environment: process.env,
  });

/**
 * Source of a module whose hook appends a letter to the path, which makes the running order
 * visible in the result. Without options the secret is undefined, so a string path is not refused.
 */
const addingHook = (letter: string) => `
  export const add = async (input, options) => ({
    "tool.execute.before": async (call, output) => {
      if (output.args.filePath === options?.secret) throw new Error("This file stays shut.");
      output.args.filePath += "${letter}";
    },
  });`;

test("hooks run in the order of the list, and one that throws refuses with its sentence", async () => {
  const first = await plugin("first.ts", addingHook("1"));
  const second = await plugin("second.ts", addingHook("2"));
  // One entry is a file address and the other a path with options, so both forms are covered. The
  // second plugin's secret is "secret1" because the first has already appended "1" to "secret" by
  // then.
  const host = await load([pathToFileURL(first).href, [second, { secret: "secret1" }]]);
  const before = (filePath: string) =>
    host.trigger("tool.execute.before", { tool: "read" }, { args: { filePath } });
  assert.deepEqual(await before("notes"), { args: { filePath: "notes12" } });
  await assert.rejects(before("secret"), { message: "This file stays shut." });
});

test("a plugin's tool is offered with its schema, and keeps data with the call", async () => {
  const file = await plugin(
    "tool.ts",
    `import { z } from "${import.meta.resolve("zod")}";
     export const tools = async ({ worktree }) => ({
       tools: {
         greet: {
           description: "Greets.",
           args: { name: z.string().describe("Whom"), often: z.number().default(2) },
           async execute({ name, often }, context) {
             context.metadata({ greeted: name });
             return ("Hello " + name + context.worktree).repeat(often);
           },
         },
       },
     });`,
  );
  const [greet] = (await load([file])).tools;
  const { context } = createTestContext();
  // `often` has a default, so the model need not send it.
  assert.deepEqual(greet?.parameters.required, ["name"]);
  // The worktree is "/" and `often` falls back to 2, hence "Hello Ada/" twice. The plugin returned
  // a bare string, so the title is empty.
  assert.deepEqual(await greet?.run({ name: "Ada" }, context), {
    title: "",
    output: "Hello Ada/Hello Ada/",
    metadata: { greeted: "Ada" },
  });
  // The async wrapper turns an error thrown directly by `run` into a rejection, which
  // `assert.rejects` needs.
  await assert.rejects(async () => greet?.run({ name: 1 }, context), /name: .*expected string/);
});

test("a module that fails is left out whole, and the others work", async () => {
  const good = await plugin("good.ts", addingHook("+"));
  // `add` alone would be a valid plugin, but the object exported beside it makes `loadModule`
  // throw before any function is called, so no "-" reaches the path.
  const half = await plugin("half.ts", `${addingHook("-")} export const shared = { a: 1 };`);
  const host = await load([half, join(folder, "missing.ts"), good]);
  const { args } = await host.trigger(
    "tool.execute.before",
    { tool: "x" },
    { args: { filePath: "" } },
  );
  assert.deepEqual([host.loaded, args], [[good], { filePath: "+" }]);
  // Failures are gathered in the order of the list, not in the order the imports fail, so these
  // indexes are stable.
  assert.match(host.failures[0]!.message, /"shared" is no function/);
  assert.equal(host.failures[1]!.spec, join(folder, "missing.ts"));
});

test("a changed plugin file counts from the next load on", async () => {
  const file = await plugin("changing.ts", addingHook("old"));
  await load([file]);
  await plugin("changing.ts", addingHook("new"));
  // The modification time is part of the address that is imported. Setting it to one second after
  // the epoch guarantees a new address even if both writes get the same timestamp; otherwise the
  // cached module would come back.
  await utimes(file, 1, 1);
  // Hooks change this object in place, so it can be read afterwards without the return value of
  // `trigger`.
  const output = { args: { filePath: "" } };
  await (await load([file])).trigger("tool.execute.before", { tool: "x" }, output);
  assert.equal(output.args.filePath, "new");
});

// The search for "@" skips the first character, which keeps a scope in the name. "file:../x" fails
// as a version because of its colon and slash, and "--global" fails as a name because of its
// leading dash, so neither reaches npm.
for (const [spec, read] of [
  ["@scope/name@1.2.3", { name: "@scope/name", version: "1.2.3" }],
  ["name", { name: "name", version: "latest" }],
  ["name@file:../x", undefined],
  ["--global", undefined],
] as const) {
  test(`${spec} is ${read ? "a package" : "no package"}`, () => {
    assert.deepEqual(readPackageSpec(spec), read);
  });
}
