/*
 * Checks how the console's address and the rail's permitted origins follow from the configured
 * addresses: the default console gives way once a tessel-api address is set, and insecure or
 * repeated origins drop out.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { DEFAULT_CONSOLE_URL } from "@ombrelay/foundation/build/build-settings";
import { resolveConsoleUrl, resolveTesselApiOrigins } from "./addresses.ts";

test("a test cloud never falls back to the real console", () => {
  assert.equal(resolveConsoleUrl({ configured: "", tesselApiUrl: "" }), DEFAULT_CONSOLE_URL);
  assert.equal(resolveConsoleUrl({ configured: "", tesselApiUrl: "https://t.example" }), "");
});

test("the rail may lie only on secure origins, each named once", () => {
  const makers = resolveTesselApiOrigins({
    tesselApiUrl: "http://remote.example",
    vantorBaseUrl: `${DEFAULT_CONSOLE_URL}/api/vantor`,
  });
  // The remote http address is dropped, and the console's origin, which is also a service origin,
  // appears once. The loopback http address below is kept.
  assert.deepEqual(makers, [DEFAULT_CONSOLE_URL, "https://tessel.brivane.example"]);
  assert.deepEqual(
    resolveTesselApiOrigins({
      tesselApiUrl: "http://[::1]:9/",
      vantorBaseUrl: "https://c.example/a",
    }),
    ["http://[::1]:9", "https://c.example", ...makers],
  );
});
