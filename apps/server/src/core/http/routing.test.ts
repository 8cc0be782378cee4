/*
 * Checks one small table of routes against paths as a client sends them, covering row order,
 * methods, decoding and paths that match nothing.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { addRoute, matchRoute, type Route } from "./routing.ts";

test("the first row that fits a path as sent answers, with its segments decoded", () => {
  const routes: Route[] = [];
  const handler = () => new Response();
  for (const path of ["/env/keys", "/env/:key", "/w/:id/file.json", "/w/:id/chats/:chat_id"]) {
    addRoute(routes, "GET", path, "client", handler);
  }
  addRoute(routes, "POST", "/env/:key", "host", handler);
  // Entries without a path expect no match. `/env/%6beys` is compared undecoded, so the literal
  // row fails and the `:key` row yields `keys`. `%zz` is no escape and `%ff` no valid UTF-8, so
  // decoding throws and the search ends.
  for (const [asked, path, params] of [
    ["GET /env/keys", "/env/keys", {}],
    ["GET /env/%6beys", "/env/:key", { key: "keys" }],
    ["GET /env/a%2Fb%20%C3%A4", "/env/:key", { key: "a/b ä" }],
    ["POST /env/keys", "/env/:key", { key: "keys" }],
    ["GET /w/1/chats/2", "/w/:id/chats/:chat_id", { id: "1", chat_id: "2" }],
    ["GET /w/1/file.json", "/w/:id/file.json", { id: "1" }],
    ["GET /w/1/fileXjson"],
    ["GET /env/"],
    ["GET /env/a/"],
    ["GET /v2/env/a"],
    ["HEAD /env/keys"],
    ["GET /env/%zz"],
    ["GET /env/%ff"],
  ] as const) {
    const [method = "", sent = ""] = asked.split(" ");
    const match = matchRoute(routes, method, sent);
    assert.deepEqual([match?.path, match?.params], [path, params], asked);
  }
});
