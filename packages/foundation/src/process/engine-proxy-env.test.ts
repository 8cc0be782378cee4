import assert from "node:assert/strict";
import { test } from "node:test";
import { engineProxyEnv } from "./engine-proxy-env.ts";

const LOOPBACK = "localhost,127.0.0.1,::1";
const through = (address: string) => ({
  HTTP_PROXY: address,
  HTTPS_PROXY: address,
  NO_PROXY: LOOPBACK,
});

for (const { env = {}, answer, added } of [
  { answer: "PROXY proxy.corp:8080; DIRECT", added: through("http://proxy.corp:8080") },
  { answer: "HTTPS proxy.corp:443", added: through("https://proxy.corp:443") },
  { answer: "DIRECT; PROXY proxy.corp:8080", added: { NO_PROXY: LOOPBACK } },
  { answer: "SOCKS5 proxy.corp:1080; PROXY proxy.corp:8080", added: { NO_PROXY: LOOPBACK } },
  { answer: undefined, added: { NO_PROXY: LOOPBACK } },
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
