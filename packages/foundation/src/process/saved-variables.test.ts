/*
 * Exercises the store of saved variables on real files in temporary folders. Changes go through
 * the service, and the tests then read the JSON themselves or ask for what an engine would be
 * given. Refused input must leave the file as it was, while a damaged file must neither be
 * overwritten nor stop that reading for the engine.
 */
import assert from "node:assert/strict";
import { mkdtemp, readFile, rm, stat, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { type TestContext, test } from "node:test";
import { createEnvService, readForInjection } from "./saved-variables.ts";

/**
 * Without content it returns a path whose parent folder doesn't exist yet, so the first save has
 * to create that too. A string is written as it stands, which allows broken JSON; anything else is
 * serialised.
 */
async function envFile(t: TestContext, content?: unknown) {
  const folder = await mkdtemp(join(tmpdir(), "saved-variables-"));
  t.after(() => rm(folder, { recursive: true }));
  const file = join(folder, "server", "env.json");
  if (content === undefined) return file;
  const present = join(folder, "env.json");
  await writeFile(present, typeof content === "string" ? content : JSON.stringify(content));
  return present;
}

/**
 * Goes past the service and keeps the file's order, so the assertions cover sorting as well.
 */
const savedIn = async (file: string): Promise<string[]> =>
  JSON.parse(await readFile(file, "utf8")).variables.map(
    ({ key, value }: { key: string; value: string }) => `${key}=${value}`,
  );

test("variables are saved for this user alone, by name, and reach the next engine", async (t) => {
  const file = await envFile(t);
  const service = createEnvService(file);
  assert.deepEqual(await service.list(), []);
  // "b" is given twice and the later value wins. Empty values and surrounding spaces are kept.
  await service.upsertMany([
    { key: "b", value: "1" },
    { key: "LINEAR_API_KEY", value: " k " },
    { key: "A", value: "" },
    { key: "b", value: "2" },
    { key: "_x", value: "3" },
  ]);
  // Sorted without regard to case: by character code, "LINEAR_API_KEY" would come before "_x" and
  // "b".
  const saved = ["_x=3", "A=", "b=2", "LINEAR_API_KEY= k "];
  assert.deepEqual(await savedIn(file), saved);
  // The mask leaves only the permission bits, without the file type. Windows has no such bits to
  // compare.
  if (process.platform !== "win32") assert.equal((await stat(file)).mode & 0o777, 0o600);
  assert.deepEqual(await readForInjection(file), { _x: "3", A: "", b: "2", LINEAR_API_KEY: " k " });
  // The calls run one after the other, so the second finds nothing left to delete and gives false.
  assert.deepEqual([await service.delete("b"), await service.delete("b")], [true, false]);
  assert.deepEqual(await savedIn(file), ["_x=3", "A=", "LINEAR_API_KEY= k "]);
});

test("a refused name saves nothing, and the change behind it still happens", async (t) => {
  const file = await envFile(t);
  const service = createEnvService(file);
  const set = (...keys: string[]) => service.upsertMany(keys.map((key) => ({ key, value: "" })));
  // The four calls start without waiting for each other. "FIRST" is a valid name but shares a call
  // with a refused one, so it isn't saved either; the last call succeeds despite the refusals
  // before it.
  const [dash, own, runtime, fine] = await Promise.allSettled([
    set("FIRST", "WITH-DASH"),
    set("opencode_config"),
    set("NODE_OPTIONS"),
    set("BUN_INSTALL"),
  ]);
  const codeOf = (result: PromiseSettledResult<void>) =>
    result.status === "rejected" ? result.reason.code : "saved";
  assert.deepEqual([dash, own, runtime, fine].map(codeOf), [
    "invalid_env_key",
    "reserved_env_key",
    "reserved_env_key",
    "saved",
  ]);
  assert.deepEqual(await savedIn(file), ["BUN_INSTALL="]);
});

test("names of the app's own are taken out of a file that holds them", async (t) => {
  const variables = ["Z", "OMBRELAY_X", "bun_be_bun", "a-b", "A"].map((key) => ({
    key,
    value: "v",
  }));
  // The 7 stands for an entry that isn't an object, and it is dropped like the refused names.
  const file = await envFile(t, { schemaVersion: 2, variables: [...variables, 7] });
  assert.deepEqual(await readForInjection(file), { Z: "v", A: "v" });
  // The remaining entries keep the file's order, "Z" before "A": reading doesn't sort them.
  assert.deepEqual(
    (await createEnvService(file).list()).map(({ key }) => key),
    ["Z", "A"],
  );
  assert.deepEqual(await savedIn(file), ["Z=v", "A=v"]);
});

test("a value that no program can be started with is refused, and a stored one left out", async (t) => {
  const warned = t.mock.method(console, "warn", () => {});
  // One value is too long by itself. The other is used 60 times below, which makes 2,400,000
  // characters in one call.
  const [long, many] = ["x".repeat(140_000), "x".repeat(40_000)];
  const variables = [
    { key: "A", value: "a\0" },
    { key: "B", value: "b" },
    { key: "C", value: long },
  ];
  const file = await envFile(t, { variables });
  assert.deepEqual(await readForInjection(file), { B: "b" });
  // Takes the variable's name out of each warning, so there must be exactly one for each value
  // left out, in the file's order.
  assert.deepEqual(
    warned.mock.calls.map(({ arguments: [line] }) => /get (\w+)/.exec(line)?.[1]),
    ["A", "C"],
  );

  const service = createEnvService(file);
  const refused = { code: "unusable_env_value" };
  await assert.rejects(service.upsertMany([{ key: "B", value: long }]), refused);
  const sixty = Array.from({ length: 60 }, (_, at) => ({ key: `D${at}`, value: many }));
  await assert.rejects(service.upsertMany(sixty), refused);
  // One that was there keeps no other from being saved, and can be deleted.
  await service.upsertMany([{ key: "B", value: "c" }]);
  assert.equal(await service.delete("C"), true);
  assert.deepEqual(await readForInjection(file), { B: "c" });
});

for (const { content, message } of [
  { content: "{", message: /invalid JSON/ },
  { content: { variables: {} }, message: /invalid format/ },
]) {
  test(`a file that holds ${JSON.stringify(content)} is reported and left alone`, async (t) => {
    const warned = t.mock.method(console, "warn", () => {});
    const file = await envFile(t, content);
    // Compared again after both rejected changes, to show that neither wrote to the file.
    const before = await readFile(file, "utf8");
    const service = createEnvService(file);
    await assert.rejects(service.upsertMany([{ key: "A", value: "" }]), message);
    await assert.rejects(service.delete("A"), { code: "invalid_env_store" });
    assert.equal(await readFile(file, "utf8"), before);
    // Unlike the changes, this resolves, with no variables, and the reason goes into the warning's
    // second argument.
    assert.deepEqual(await readForInjection(file), {});
    assert.match(String(warned.mock.calls[0]?.arguments[1]), message);

    // The same service has to read the mended file, so it can't hold on to the earlier failure.
    await writeFile(file, '{"variables":[]}'); // fixed by hand
    assert.deepEqual(await service.list(), []);
  });
}
