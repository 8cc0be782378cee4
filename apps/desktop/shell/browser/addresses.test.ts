import assert from "node:assert/strict";
import { test } from "node:test";
import { BROWSER_SEARCH_URL } from "@ombrelay/foundation/build/build-settings";
import { addressBarUrl, normalizeBrowserUrl, sameAddress } from "./addresses.ts";

for (const [text, forAgent, typed = forAgent] of [
  ["  ", "about:blank"],
  ["tea.example/a?b", "https://tea.example/a?b"],
  ["HTTPS://Tea.example", "HTTPS://Tea.example"],
  ["localhost:3000", "http://localhost:3000"],
  ["192.168.1.4/admin", "http://192.168.1.4/admin"],
  ["printer.local", "http://printer.local"],
  ["ann.lee@wiki:80", "http://ann.lee@wiki:80"],
  ["wiki", "http://wiki", `${BROWSER_SEARCH_URL}?q=wiki`],
  [
    "tea.example & more",
    "https://tea.example & more",
    `${BROWSER_SEARCH_URL}?q=tea.example+%26+more`,
  ],
  ["file:///etc", "http://file:///etc", `${BROWSER_SEARCH_URL}?q=file%3A%2F%2F%2Fetc`],
]) {
  test(`"${text}" is ${forAgent} from the agent and ${typed} from the address bar`, () => {
    assert.deepEqual([normalizeBrowserUrl(text), addressBarUrl(text)], [forAgent, typed]);
  });
}

test("two spellings of one request are the same address", () => {
  assert.ok(sameAddress("https://a.example/a%7Cb%FF?c#here", "https://a.example:443/a|b%FF?c"));
  assert.ok(!sameAddress("https://a.example/a?c", "https://a.example/a?d"));
  assert.ok(!sameAddress("nothing", "nothing"));
});
