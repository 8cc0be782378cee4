/*
 * Judges every sample address twice, with loopback allowed and without. PUBLIC must pass both
 * times, LOOPBACK only with the option and NEVER not at all, so a new case only has to join the
 * right list.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { assertFetchableUrl } from "./fetch-policy.ts";

const https = (hosts: string) => hosts.split(/\s+/).map((host) => `https://${host}/`);

const PUBLIC = https(
  "example.com example.com. 172.32.0.1 100.128.0.1 [2001:db8::1] [::ffff:8.8.8.8]",
);
const LOOPBACK = [
  ...https("localhost app.localhost. 127.0.0.1 127.1 2130706433 0x7f.1 [::1]"),
  "http://localhost:8080/",
];
const NEVER = [
  ...https(`10.1.2.3 012.1.2.3 172.31.255.255 169.254.169.254 100.100.100.100 198.19.0.1 240.0.0.1
    0.0.0.0 192.0.0.8 192.168.1.1 example.com@10.0.0.1 [::ffff:10.0.0.1] [::] [fd00::1] [fe80::1]
    [fec0::1] [ff02::1] [64:ff9b::a00:1] [2002:a00:1::] intranet intranet. printer.local
    db.internal. nas.lan router.home.arpa`),
  "http://example.com/",
  "http://127.0.0.1.example.com/",
  "file://localhost/etc/passwd",
  "ftp://localhost/",
  "data:text/plain,hi",
  "example.com",
];

for (const allowLoopback of [false, true]) {
  test(`public https is fetched, ${allowLoopback ? "and loopback" : "nothing else"}`, () => {
    const accepted = allowLoopback ? [...PUBLIC, ...LOOPBACK] : PUBLIC;
    for (const address of [...PUBLIC, ...LOOPBACK, ...NEVER]) {
      const judge = () => assertFetchableUrl(address, { allowLoopback });
      if (accepted.includes(address)) assert.doesNotThrow(judge, address);
      else assert.throws(judge, /fetches only public https addresses/, address);
    }
  });
}
