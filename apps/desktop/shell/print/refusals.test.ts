import assert from "node:assert/strict";
import { test } from "node:test";
import { blockedAddressIn } from "./refusals.ts";

for (const [message, address] of [
  [
    "Loading the image 'https://a.example/b.png' violates the following Content Security Policy directive: \"img-src 'self'\".",
    "https://a.example/b.png",
  ],
  [
    "Refused to load the font 'https://a.example/f' because it violates the following Content Security Policy directive.",
    "https://a.example/f",
  ],
  ["Not allowed to load local resource: file:///etc/hosts", "file:///etc/hosts"],
  // The document's own words. Searched for an address, a long text of them would hold the app up.
  [`The key "Loading 'a' of a Content Security Policy" is not recognized.`, undefined],
] as const) {
  test(`${message.slice(0, 30)}… names ${address ?? "no address"}`, () => {
    assert.equal(blockedAddressIn(message), address);
  });
}
