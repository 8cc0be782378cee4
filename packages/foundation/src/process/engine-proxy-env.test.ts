/*
 * Runs two tables of cases, one test per row: the first pins down the exact variables added to an
 * engine's environment, the second whether a running engine can go on under a new proxy
 * resolution.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { engineProxyEnv, needsOtherProxy } from "./engine-proxy-env.ts";

const LOOPBACK = "localhost,127.0.0.1,::1";
const through = (address: string) => ({
  HTTP_PROXY: address,
  HTTPS_PROXY: address,
  NO_PROXY: LOOPBACK,
});

// The comparison is of the whole result, so a row also shows what must not be added: with SOCKS5
// or DIRECT first, the HTTP proxy behind it is passed over.
for (const { env = {}, answer, added } of [
  { answer: "PROXY proxy.corp:8080; DIRECT", added: through("http://proxy.corp:8080") },
  { answer: "HTTPS proxy.corp:443", added: through("https://proxy.corp:443") },
  { answer: "DIRECT; PROXY proxy.corp:8080", added: { NO_PROXY: LOOPBACK } },
  { answer: "SOCKS5 proxy.corp:1080; PROXY proxy.corp:8080", added: { NO_PROXY: LOOPBACK } },
  { answer: undefined, added: { NO_PROXY: LOOPBACK } },
  {
    env: { http_proxy: "http://mine:1", no_proxy: "" },
    answer: "DIRECT",
    added: { no_proxy: LOOPBACK },
  },
  {
    env: { http_proxy: "http://mine:1", NO_PROXY: "corp.example, localhost", no_proxy: "b" },
    answer: "PROXY proxy.corp:8080",
    added: { NO_PROXY: "corp.example,localhost,127.0.0.1,::1", no_proxy: `b,${LOOPBACK}` },
  },
]) {
  test(`"${answer}" over ${JSON.stringify(env)} adds ${JSON.stringify(added)}`, () => {
    assert.deepEqual(engineProxyEnv(env, answer), added);
  });
}

for (const { before, now, needed } of [
  { before: "PROXY office:8080", now: "DIRECT", needed: true },
  { before: "DIRECT", now: "PROXY office:8080; DIRECT", needed: true },
  { before: "PROXY a:8080; PROXY b:8080", now: "PROXY b:8080; PROXY a:8080", needed: false },
  { before: "DIRECT", now: "DIRECT", needed: false },
  { before: "", now: "SOCKS5 office:1080", needed: false },
]) {
  test(`an engine from "${before}" ${needed ? "has to start anew" : "goes on"} with "${now}"`, () => {
    assert.equal(needsOtherProxy(before, now), needed);
  });
}
