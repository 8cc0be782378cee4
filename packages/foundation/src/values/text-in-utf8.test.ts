/*
 * Gives textInUtf8 short phrases in the bytes of several encodings, without naming the encoding,
 * so a case passes only when the letters inside words lead to the right decoder.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { textInUtf8 } from "./text-in-utf8.ts";

/**
 * DOS has only the angled quotation marks, so either kind matches.
 */
const SWEDISH = /^Försäljning [“«]på lager[”»]$/;
const FRENCH = /^Société, décès$/;

// In "G\x99TEBORG, SK\x8eNE", the second letter counts for Windows and DOS, the first for DOS
// alone, which wins by 2 to 1.
for (const [encoding, written, text] of [
  ["Windows", "F\xf6rs\xe4ljning \x93p\xe5 lager\x94", SWEDISH],
  ["DOS, as bookkeeping programs write it", "F\x94rs\x84ljning \xaep\x86 lager\xaf", SWEDISH],
  ["DOS in capitals", "G\x99TEBORG, SK\x8eNE, \x8fRE", /^GÖTEBORG, SKÄNE, ÅRE$/],
  ["Windows in capitals", "G\xd6TEBORG, TEA\x99", /^GÖTEBORG, TEA™$/],
  ["DOS in French", "Soci\x82t\x82, d\x82c\x8as", FRENCH],
  ["an older Mac", "F\x9ars\x8aljning \xd2p\x8c lager\xd3", SWEDISH],
  ["Windows with a Czech name", "Du\x9aan Ne\x9aat, 3\xbd", /^Dušan Nešat, 3½$/],
  ["Windows in German", "Gr\xfc\xdfe, 5 \x80\xa0\xa0\xa0\xa0", /^Grüße, 5 €\s+$/],
  [
    "Windows in Swedish, with a foreign name",
    `${"F\xf6rs\xe4ljning p\xe5 lager, ".repeat(6)}B\xecnh`,
    /^(?:Försäljning på lager, )+Bình$/,
  ],
  ["an older Mac in French", "Soci\x8et\x8e, d\x8ec\x8fs", FRENCH],
] as const) {
  test(`a text from ${encoding} keeps its letters`, () => {
    // As latin1, each escape becomes the one byte of that value.
    assert.match(textInUtf8(Buffer.from(written, "latin1"))?.toString() ?? "", text);
  });
}
