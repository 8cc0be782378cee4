import assert from "node:assert/strict";
import { test } from "node:test";
import { inspect } from "node:util";
import { checkAddonDownload, checkEntryDownload } from "./checks.ts";
import { addonPackageOf } from "./package-runners.ts";

for (const { command, found } of [
  { command: ["npx", "-y", "@scope/name@1.2"], found: "npm @scope/name" },
  { command: ["C:\\Tools\\NPX.cmd", "--package=@scope/name", "run"], found: "npm @scope/name" },
  { command: ["npx", "-y", "server", "-p", "3000"], found: "npm server" },
  { command: ["/usr/bin/uvx", "--from", "name==0.6", "run"], found: "pypi name" },
  { command: ["uvx", "--python", "3.12", "--from", "name[extra]", "run"], found: "pypi name" },
  { command: ["uvx", "--from", "git+https://code.example/name", "run"], found: "nothing" },
  { command: ["uvx", "--python", "3.12", "mcp-server-git"], found: "pypi mcp-server-git" },
  { command: ["npx", "./server"], found: "nothing" },
  { command: ["npx", "-y"], found: "nothing" },
  { command: ["node", "server.js"], found: "nothing" },
  { command: [], found: "nothing" },
]) {
  test(`"${command.join(" ")}" downloads ${found}`, () => {
    const addon = addonPackageOf(command);
    assert.equal(addon ? `${addon.index} ${addon.name}` : "nothing", found);
  });
}

const registries = { npm: "https://npm.example/", pypi: "https://pypi.example/simple" };

for (const { command, env = {}, answer, asked, reason } of [
  { command: ["npx", "@a/b"], answer: 200, asked: "https://npm.example/@a%2fb" },
  { command: ["npx", "a"], answer: 405, asked: "https://npm.example/a" },
  {
    command: ["npx", "a"],
    env: { npm_config_registry: "", NPM_CONFIG_REGISTRY: "http://own.example:81/r/" },
    answer: 404,
    asked: "http://own.example:81/r/a",
    reason: "HTTP 404",
  },
  {
    command: ["uvx", "a"],
    answer: new TypeError("fetch failed", { cause: { code: "ECONNREFUSED" } }),
    asked: "https://pypi.example/simple/a/",
    reason: "ECONNREFUSED",
  },
  {
    command: ["uvx", "a"],
    answer: new DOMException("", "TimeoutError"),
    asked: "https://pypi.example/simple/a/",
    reason: "no answer in 10 s",
  },
]) {
  test(`${asked} answering ${answer} is ${reason ?? "no failure"}`, async () => {
    const addresses: string[] = [];
    const fetch = async (address: URL) => {
      addresses.push(address.href);
      if (typeof answer !== "number") throw answer;
      return new Response(null, { status: answer });
    };
    const failure = await checkAddonDownload(command, env, fetch, registries);
    assert.deepEqual(addresses, [asked]);
    const { host } = new URL(asked);
    assert.deepEqual(failure, reason ? { package: "a", host, reason } : null);
  });
}

test("a registry's login is sent to it and shown to nobody", async () => {
  const env = { PIP_INDEX_URL: "https://ada:p%40ss@own.example/simple" };
  const fetch = async (address: URL, { headers }: RequestInit) => {
    throw new Error(`${address} ${new Headers(headers).get("authorization")}`);
  };
  const failure = await checkAddonDownload(["uvx", "a"], env, fetch, registries);
  assert.deepEqual(failure, {
    package: "a",
    host: "own.example",
    reason: `https://own.example/simple/a/ Basic ${btoa("ada:p@ss")}`,
  });
});

test("a registry that is no address fails the check without showing its login", async () => {
  const env = { npm_config_registry: "https://ada:p#ss@own.example" };
  const fetch = async () => new Response(null);
  await assert.rejects(checkAddonDownload(["npx", "a"], env, fetch, registries), (error) => {
    assert.doesNotMatch(inspect(error), /p#ss/);
    return true;
  });
});

test("only a local server that can be started is asked about", async () => {
  const fetch = async () => new Response(null, { status: 403 });
  const check = (entry: unknown) => checkEntryDownload(entry, fetch, registries);
  assert.equal(await check({ type: "remote", url: "https://a.example" }), null);
  assert.equal(await check({ type: "local", command: ["npx", 7] }), null);
  const entry = {
    type: "local",
    command: ["npx", "a"],
    env: { npm_config_registry: "https://own.example" },
  };
  assert.equal((await check(entry))?.host, "own.example");
});
