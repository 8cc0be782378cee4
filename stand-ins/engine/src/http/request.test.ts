/*
 * Checks, as tables of cases, how a written address becomes a route with its parameters and how
 * the folder of a request is found. No server is started: the functions are called directly.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { folderOf } from "./request.ts";
import { findRoute, type Route } from "./routing.ts";

/**
 * The order matters, since the first route that fits wins: "status" has to stand before ":", which
 * would match it as well.
 */
const routes: Route[] = [
  ["GET", "/session/status", () => "status"],
  ["GET", "/session/:", () => "one"],
  ["DELETE", "/session/:", () => "remove"],
  ["*", "/session/:", () => "update"],
];
// The path is decoded before it is split, so "%2F" separates segments. A written ";" cuts off the
// rest, whereas "%3B" becomes part of the parameter.
for (const { method, path, answer } of [
  { method: "GET", path: "/SESSION//Status", answer: "status" },
  { method: "HEAD", path: "/session%2Fses_A", answer: "one ses_A" },
  { method: "PATCH", path: "/session/ses_A;/permission", answer: "update ses_A" },
  { method: "DELETE", path: "/session/ses_A%3Bx", answer: "remove ses_A;x" },
  { method: "GET", path: "/session/a/b", answer: undefined },
]) {
  test(`${method} ${path} is ${answer ?? "nothing"}`, () => {
    const found = findRoute(routes, method, path);
    // These handlers ignore their call, so an empty object will do. Each returns its route's name,
    // and the parameters are put behind it.
    const words = found && [found.handler({} as never), ...found.params].join(" ");
    assert.equal(words, answer);
  });
}

// In the first case the query parser turns "%252Fa%2520b%2525" into "%2Fa%20b%25", and the second
// decoding gives "/a b%". `location[directory]` is decoded only once, so its "%20" stays.
for (const { query, header, folder } of [
  { query: "directory=%252Fa%2520b%2525", header: "/other", folder: "/a b%" },
  { query: "location[directory]=%2Fa%2520b", header: undefined, folder: "/a%20b" },
  { query: "", header: "%2Fa%20b%2F", folder: "/a b" },
  { query: "directory=", header: undefined, folder: undefined },
]) {
  test(`"${query}" with the header "${header}" is about ${folder}`, () => {
    const url = new URL(`http://engine/path?${query}`);
    assert.equal(folderOf(url, { "x-opencode-directory": header }), folder);
  });
}
