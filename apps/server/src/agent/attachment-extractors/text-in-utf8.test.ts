/*
 * Hands `textInUtf8` the raw bytes of texts in old encodings and compares what comes back. The
 * encoding is not passed in, so each row tests the guess as well as the decoding. One byte can
 * differ from row to row: 0x94 closes a quotation in Windows, and is "ö" in DOS.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { textInUtf8 } from "./text-in-utf8.ts";

/**
 * Either pair of quotation marks passes, since the DOS row holds « and », and the Windows and Mac
 * rows the curly ones.
 */
const SWEDISH = /^Försäljning [“«]på lager[”»]$/;
const FRENCH = /^Société, décès$/;

// In the Swedish row with a foreign name, Windows-1252 counts 12 letters inside words, and
// Windows-1250 counts 13 through the "ì". As 13 is not above 12 × 1.1 = 13.2, the Western guess
// stays. Half a sign must become U+FFFD without the whole text being given up.
for (const [encoding, written, text] of [
  ["Windows", "F\xf6rs\xe4ljning \x93p\xe5 lager\x94", SWEDISH],
  ["DOS, as bookkeeping programs write it", "F\x94rs\x84ljning \xaep\x86 lager\xaf", SWEDISH],
  ["DOS in capitals", "G\x99TEBORG, SK\x8eNE, \x8fRE", /^GÖTEBORG, SKÄNE, ÅRE$/],
  ["Windows in capitals", "G\xd6TEBORG, TEA\x99", /^GÖTEBORG, TEA™$/],
  ["DOS in French", "Soci\x82t\x82, d\x82c\x8as", FRENCH],
  ["an older Mac", "F\x9ars\x8aljning \xd2p\x8c lager\xd3", SWEDISH],
  ["Windows in Polish", "\xa3ukasz W\xf3jcik zap\xb3aci\xb3", /^Łukasz Wójcik zapłacił$/],
  [
    "Windows in Polish, whose bytes look like Chinese ones",
    "cz\xb3owieka doprowadzi\xb3o do akt\xf3w barbarzy\xf1stwa, kt\xf3re wstrz\xb9sn\xea\xb3y sumieniem ludzko\x9cci, i \xbfe og\xb3oszono uroczy\x9ccie",
    /^człowieka doprowadziło do aktów barbarzyństwa, które wstrząsnęły sumieniem ludzkości, i że ogłoszono uroczyście$/,
  ],
  [
    "Windows in Russian",
    "\xc8\xe2\xe0\xed\xee\xe2 \xed\xe5 \xef\xeb\xe0\xf2\xe8\xeb",
    /^Иванов не платил$/,
  ],
  ["Unix in Russian", "\xe9\xd7\xc1\xce\xcf\xd7 \xce\xc5", /^Иванов не$/],
  [
    "Windows in Greek",
    "\xcf \xd0\xe1\xf0\xdc\xf2 \xc3\xe9\xf1\xe3\xef\xf2 \xe4\xe5\xed",
    /^Ο Παπάς Γιργος δεν$/,
  ],
  [
    "Windows in Czech",
    "P\xf8\xed\x9at\xed sch\xf9ze se kon\xe1 v \xfater\xfd, proto\x9ee \xf8editel je nemocn\xfd.",
    /^Příští schůze se koná v úterý, protože ředitel je nemocný\.$/,
  ],
  [
    "Windows in Turkish",
    "B\xfct\xfcn insanlar h\xfcr, haysiyet ve haklar bak\xfdm\xfdndan e\xfeit do\xf0arlar ve birbirlerine kar\xfe\xfd karde\xfelik zihniyeti ile hareket etmelidirler.",
    /^Bütün insanlar hür, haysiyet ve haklar bakımından eşit doğarlar ve birbirlerine karşı kardeşlik zihniyeti ile hareket etmelidirler\.$/,
  ],
  [
    "Windows in Chinese, with half a sign at its end",
    "\xba\xcf\xcd\xac\xd7\xd4\xcb\xab\xb7\xbd\xc7\xa9\xd7\xd6\xd6\xae\xc8\xd5\xc6\xf0\xc9\xfa\xd0\xa7\xa1\xa3\xba",
    /^合同自双方签字之日起生效。\ufffd$/,
  ],
  [
    "Windows in traditional Chinese, whose bytes look like old German ones",
    "\xa4H\xa4H\xa6\xb3\xa6P\xa4u\xa6P\xb9S\xaa\xba\xc5v\xa7Q\xa1A\xa4\xa3\xa8\xfc\xa5\xf4\xa6\xf3\xaa[\xb5\xf8\xa1C",
    /^人人有同工同酬的權利，不受任何歧視。$/,
  ],
  [
    "a table in traditional Chinese",
    "\xb4\xf2\xbcC\xa4s\xa5@\xac\xc9;\xbd\xc7\xa9\xbe;\xac\xfc\xab\xba\xac\xfc\xbb\xf6\xa4H\xad\xfb",
    /^湖劍山世界;褒忠;美姿美儀人員$/,
  ],
  ["Windows in German", "Gr\xfc\xdfe, 5 \x80\xa0\xa0\xa0\xa0", /^Grüße, 5 €\s+$/],
  [
    "Windows in Swedish, with a foreign name",
    `${"F\xf6rs\xe4ljning p\xe5 lager, ".repeat(6)}B\xecnh`,
    /^(?:Försäljning på lager, )+Bình$/,
  ],
  ["an older Mac in French", "Soci\x8et\x8e, d\x8ec\x8fs", FRENCH],
] as const) {
  // `latin1` turns each character into the one byte of its value. Written as UTF-8 the text would
  // need no conversion, and the result would be undefined.
  test(`a text from ${encoding} keeps its letters`, () => {
    assert.match(textInUtf8(Buffer.from(written, "latin1"))?.toString() ?? "", text);
  });
}
