/*
 * Tests setWebViewSwitches on a plain object that plays the command line, where appending sets a
 * key and removing deletes it. The port probe answers from a list, so no socket is opened.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { setWebViewSwitches } from "./web-view-switches.ts";

async function switchesAfter(testBuild: boolean, env: Record<string, string>, free: number[] = []) {
  // The release case begins with switches already given at the start, of which only `lang` may
  // survive.
  const switches: Record<string, string> = testBuild
    ? {}
    : { "remote-debugging-pipe": "", "proxy-server": "evil.example", lang: "de" };
  const commandLine = {
    appendSwitch: (name: string, value = "") => void (switches[name] = value),
    removeSwitch: (name: string) => void delete switches[name],
  };
  const probe = async (port: number) => free.includes(port);
  await setWebViewSwitches({ commandLine, testBuild, env, probe });
  return switches;
}

/**
 * The extra arguments hold a double space, a bare `--` that must vanish, and a value with its own
 * "=": the cut at the first one gives `js-flags` and `--a=b`.
 */
const asked = {
  OMBRELAY_REMOTE_DEBUG_PORT: "9400",
  OMBRELAY_EXTRA_LAUNCH_ARGS: " --js-flags=--a=b  disable-gpu -- ",
  OMBRELAY_MOCK_KEYCHAIN: "1",
  OMBRELAY_FAKE_MEDIA: "yes",
};

const everyBuild = { "ignore-connections-limit": "127.0.0.1" };

test("a release build heeds no environment, and drops the switches that would hand it to others", async () => {
  assert.deepEqual(await switchesAfter(false, asked, [9223]), { ...everyBuild, lang: "de" });
});

test("a test build adds what its environment asks for", async () => {
  // No port counts as free here, so 9400 also shows that an explicit port isn't probed.
  assert.deepEqual(await switchesAfter(true, asked), {
    ...everyBuild,
    "remote-debugging-port": "9400",
    "remote-debugging-address": "127.0.0.1",
    "js-flags": "--a=b",
    "disable-gpu": "",
    "use-mock-keychain": "",
    "use-fake-device-for-media-stream": "",
  });
});

test("a test build takes the first free debugging port, or none", async () => {
  // The candidates' order decides, not the list's: 9223 is taken, so 9224 comes before 9225.
  assert.equal((await switchesAfter(true, {}, [9225, 9224]))["remote-debugging-port"], "9224");
  assert.deepEqual(await switchesAfter(true, {}), everyBuild);
});
