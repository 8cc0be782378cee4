import assert from "node:assert/strict";
import { test } from "node:test";
import { textInUtf8 } from "./text-in-utf8.ts";

for (const [encoding, written] of [
  ["Windows", "F\xf6rs\xe4ljning \x93p\xe5 lager\x94"],
  ["DOS, as bookkeeping programs write it", "F\x94rs\x84ljning \xaep\x86 lager\xaf"],
  ["an older Mac", "F\x9ars\x8aljning \xd2p\x8c lager\xd3"],
] as const) {
  test(`a text from ${encoding} keeps its letters`, () => {
    const text = textInUtf8(Buffer.from(written, "latin1"))?.toString();
    assert.match(text ?? "", /^Försäljning [“«]på lager[”»]$/);
  });
}
