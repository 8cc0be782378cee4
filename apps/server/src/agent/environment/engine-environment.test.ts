/*
 * Checks the variables that the engine is started with, and those laid over them for a local MCP
 * server. One Linux environment is built when the module loads, from fixed roots and a fixed
 * member environment, and the first three tests read it, so none of them may change it. The
 * Windows test builds its own. No engine is started: the functions only return objects.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { engineFoldersEnv, serverRoots } from "@ombrelay/foundation/layout/folder-layout";
import {
  buildManagedOpencodeEnv,
  engineHomeEnv,
  enginePlacesEnv,
  engineServerUrl,
  localMcpEnvironment,
} from "./engine-environment.ts";

const member = {
  HOME: "/home/m",
  XDG_CONFIG_HOME: "/home/m/settings",
  OMBRELAY_UI_CONTROL_DISCOVERY: "/run/bridge.json",
  OPENCODE_CONFIG: "/home/m/mine.json",
};
/**
 * The platform is passed in here and later read from the roots, so the Windows cases run on any
 * computer.
 */
const rootsOn = (platform: NodeJS.Platform) =>
  serverRoots({ platform, home: "/home/m", env: { OMBRELAY_MACHINE_ROOT: "/own" } });
const places = {
  roots: rootsOn("linux"),
  runtimeConfigPath: "/own/server/engine.json",
  scratchRoot: "/own/agent/scratch",
};
const engine = buildManagedOpencodeEnv({
  ...places,
  serverUrl: "http://127.0.0.1:8787",
  serverToken: "the token",
  engineConfigRoot: "/own/engine/config/opencode",
  memberEnv: member,
});

test("the engine works in the app's own folders and reads only the app's configuration", () => {
  assert.equal(engine["XDG_CONFIG_HOME"], "/own/engine/config");
  assert.equal(engine["OPENCODE_TEST_HOME"], "/own/engine/home");
  assert.equal(engine["TMPDIR"], "/own/engine/tmp");
  assert.equal(engine["OPENCODE_CONFIG"], "/own/server/engine.json");
  assert.equal(engine["OPENCODE_DISABLE_PROJECT_CONFIG"], "1");
  assert.equal(engine["OPENCODE_AUTH_CONTENT"], "{}");
  // `HOME` isn't redirected. No `modelsUrl` was passed, and `given` then leaves the name out
  // instead of setting it to an empty text.
  assert.ok(!("HOME" in engine || "OPENCODE_MODELS_URL" in engine || "PYTHONUTF8" in engine));
});

test("the server judges a path by the places that the engine's plugins know", () => {
  const judged = enginePlacesEnv(places, member);
  assert.equal(judged["OMBRELAY_UI_CONTROL_DISCOVERY"], "/run/bridge.json");
  assert.equal(judged["OMBRELAY_INBOX_ROOT"], "/own/agent/inbox");
  // Laying `judged` over `engine` changes nothing only if the engine has each of its variables
  // with the same value. One more name, or one other path, would fail here.
  assert.deepEqual({ ...engine, ...judged }, engine);
});

test("a local MCP server gets neither the engine's secrets nor its folders", () => {
  const credentials = { OPENCODE_SERVER_USERNAME: "u", OPENCODE_SERVER_PASSWORD: "p" };
  const own = localMcpEnvironment(places.roots, member);
  // The order matters: the overlay for the MCP server comes last, over what the engine would hand
  // down.
  const seen: Record<string, string> = { ...engine, ...credentials, ...own };
  for (const name of [
    ...Object.keys(credentials),
    "OMBRELAY_SERVER_TOKEN",
    "OMBRELAY_TOKEN",
    "OMBRELAY_HOST_TOKEN",
    "OMBRELAY_SHELL_ENV",
    "OMBRELAY_UI_CONTROL_DISCOVERY",
    "OPENCODE_CONFIG",
  ]) {
    // Blank and not absent, since an overlay can replace an inherited variable but not remove it.
    // `OPENCODE_CONFIG` isn't among the secret names, so its blank has to come from
    // `shellRestore`, even though the member has a value for it.
    assert.equal(seen[name], "", name);
  }
  const folders = { ...engineFoldersEnv(places.roots), ...engineHomeEnv(places.roots) };
  for (const [name, value] of Object.entries(folders)) assert.notEqual(seen[name], value, name);
  assert.equal(seen["XDG_CONFIG_HOME"], "/home/m/settings");
});

test("on Windows, Python writes UTF-8 and PowerShell runs npm, unless the member chose otherwise", () => {
  const chosen = (memberEnv: Record<string, string>) => {
    const { PYTHONUTF8, PSExecutionPolicyPreference } = buildManagedOpencodeEnv({
      roots: rootsOn("win32"),
      runtimeConfigPath: "",
      serverUrl: "",
      serverToken: "",
      engineConfigRoot: "",
      memberEnv,
    });
    return [PYTHONUTF8, PSExecutionPolicyPreference];
  };
  assert.deepEqual(chosen({}), ["1", "RemoteSigned"]);
  const own = { PYTHONUTF8: "0", PSExecutionPolicyPreference: "AllSigned" };
  // The member's values aren't repeated, because the result holds only what is set on top of the
  // inherited variables.
  assert.deepEqual(chosen(own), [undefined, undefined]);
});

// An address for all interfaces is one to listen on, so the engine gets loopback of the same
// family. IPv6 hosts need brackets, or their colons would run into the port's.
for (const { host, url } of [
  { host: "127.0.0.1", url: "http://127.0.0.1:8787" },
  { host: "0.0.0.0", url: "http://127.0.0.1:8787" },
  { host: "::", url: "http://[::1]:8787" },
  { host: "fd00::5", url: "http://[fd00::5]:8787" },
]) {
  test(`the engine reaches a server on ${host} at ${url}`, () => {
    assert.equal(engineServerUrl({ host, port: 8787 }), url);
  });
}
