/*
 * Drives the bootstrap settings through the desktop's commands and compares what a command returns
 * with what the file holds afterwards. Each test creates its own desktop: a development build that
 * stores and clears settings, one whose file can't be used, and a packaged build that leaves the
 * file alone. The expected fallback is shared by the three, while the retired and accepted
 * addresses come from the build's own lists.
 */
import assert from "node:assert/strict";
import { existsSync } from "node:fs";
import { readFile } from "node:fs/promises";
import { test } from "node:test";
import { inspect } from "node:util";
import { RETIRED_ORIGINS } from "@ombrelay/foundation/build/build-settings";
import { BRIVANE_SERVICE_ORIGINS } from "@ombrelay/foundation/build/cloud-addresses";
import { PackagedBootstrapOriginError } from "./bootstrap-form.ts";
import { createDesktop, put } from "./testing/desktop.ts";

const DEFAULTS = { baseUrl: "https://default.example", requireSignin: false, fromFile: false };

test("a development build stores what is complete of the settings, until they are cleared", async (t) => {
  // Sign-in is forced here, so the `requireSignin: false` sent below has to come back as true.
  const { store, call } = await createDesktop(t, { forceRequireSignin: true });
  const link = { id: "1", role: "member", url: "https://claim.example", expiresAt: "soon" };
  // The time stamp is split off because it differs on every run. Of the three claim links only the
  // first survives, without its blank token; `prepared` lacks a skillPath and is dropped whole.
  const { writtenAt, ...written } = await call("setDesktopBootstrapConfig", {
    baseUrl: " http://localhost:1 ",
    requireSignin: false,
    brandAppName: "n".repeat(70),
    handoff: { grant: "dropped" },
    claimLinks: [{ ...link, token: " " }, { ...link, expiresAt: "" }, null],
    prepared: { orgId: "o", orgName: "O", skillId: "s", skillTitle: "S" },
  });
  assert.deepEqual(written, {
    baseUrl: "http://localhost:1",
    requireSignin: true,
    brandAppName: "n".repeat(64),
    claimLinks: [link],
  });
  assert.ok(writtenAt);
  const stored = { ...written, writtenAt, fromFile: true };
  assert.deepEqual(store.readDesktopBootstrapConfigSync(), stored);
  await assert.rejects(call("setDesktopBootstrapConfig"), { message: "baseUrl is required" });
  await call("clearDesktopBootstrapConfig");
  assert.deepEqual(store.readDesktopBootstrapConfigSync(), DEFAULTS);
});

test("a retired or damaged file gives the defaults, stays as it is, and is not quoted", async (t) => {
  const { roots, call } = await createDesktop(t);
  const warn = t.mock.method(console, "warn", () => {});
  // The first text doesn't parse. The second does, and its `/api` path shows that a retired server
  // is matched by origin, not by the whole address.
  for (const text of ['{"token": hunter2}', `{"baseUrl": "${RETIRED_ORIGINS[0]}/api"}`]) {
    await put(roots.bootstrap.file, text);
    assert.deepEqual(await call("getDesktopBootstrapConfig"), DEFAULTS);
    assert.equal(await readFile(roots.bootstrap.file, "utf8"), text);
  }
  const logged = inspect(warn.mock.calls.map((call) => call.arguments));
  assert.match(logged, /retired deployment/);
  assert.doesNotMatch(logged, /hunter2/);
  // The debug view skips the check for retired servers, so the second file, still in place after
  // the loop, is shown without an error.
  assert.partialDeepStrictEqual(await call("debugDesktopBootstrapConfig"), {
    exists: true,
    normalized: { baseUrl: `${RETIRED_ORIGINS[0]}/api` },
    error: null,
  });
});

test("a packaged build ignores the file and accepts only the maker's servers", async (t) => {
  const { roots, call } = await createDesktop(t, { app: { isPackaged: true } });
  const [baseUrl = ""] = BRIVANE_SERVICE_ORIGINS;
  const plain = baseUrl.replace("https", "http");
  // Each refused setting is paired with the only part of it that the message may show. In the last
  // one baseUrl is allowed, which proves that apiBaseUrl is checked separately.
  for (const [settings, described] of [
    [{ baseUrl: `${plain}/path?q` }, plain],
    [{ baseUrl: baseUrl.replace("//", "//ann@") }, "an address with credentials in it"],
    [{ baseUrl: `blob:${baseUrl}/1` }, "an unrecognised address"],
    [{ baseUrl, apiBaseUrl: "https://other.example/x" }, "https://other.example"],
  ] as const) {
    await assert.rejects(
      call("setDesktopBootstrapConfig", settings),
      (error) =>
        error instanceof PackagedBootstrapOriginError &&
        error.message.endsWith(`not to ${described}.`),
    );
  }
  // An accepted address is still stamped and returned, but nothing reaches the disk.
  assert.ok((await call("setDesktopBootstrapConfig", { baseUrl })).writtenAt);
  assert.equal(existsSync(roots.bootstrap.file), false);

  // The file now holds settings that would pass, so the defaults can only come from the build
  // being packaged.
  await put(roots.bootstrap.file, { baseUrl });
  assert.deepEqual(await call("getDesktopBootstrapConfig"), DEFAULTS);
  assert.equal((await call("debugDesktopBootstrapConfig")).raw, null);
});
