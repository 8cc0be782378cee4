/*
 * Checks how a moved page's declared rules, document paths and code become cloud collections,
 * rules and record keys. Most cases go through `moveDataFor`, whose result `recordTargetFor` then
 * uses to place single documents; the naming and the search in code are also tested directly. The
 * expected names are literals, so a change to the naming scheme fails here.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { brivaneNameFor, patternsInCode } from "./collections.ts";
import { moveDataFor, recordTargetFor } from "./page-data.ts";

const dataOf = (rules: object[], ...documentPaths: string[]) =>
  moveDataFor({ declaration: { db: { rules } }, documentPaths, code: "" });

test("a collection gets the name that the page's bridge script computes", () => {
  assert.deepEqual(["companies", "boards/*/cards", "Tasks", "2024-notes"].map(brivaneNameFor), [
    "companies",
    "boards_cards_v7nl",
    "tasks_hpq3",
    "c_2024_notes_ser3",
  ]);
});

test("a computed part of a path in the code may be an id, but not a collection", () => {
  // biome-ignore lint/suspicious/noTemplateCurlyInString: a page's source text
  const code = "db.collection(`boards/${b}/cards`); db.doc('notes/n1'); db.collection(`${kind}`)";
  // "notes/n1" names a document, so its id is dropped and "notes" remains.
  assert.deepEqual(patternsInCode(code), ["boards/*/cards", "notes"]);
});

test("the most specific declared rule decides, and an unknown level is the strictest", () => {
  // An expected `undefined` means "everyone", which is left out of the rules. The last rule has
  // two segments, too many to cover "notes".
  for (const [rules, expected] of [
    [[], undefined],
    [[{ path: "notes/{self}" }], "own"],
    [[{ path: "notes/{self}", read: "interact" }], "private"],
    [[{ path: "notes", read: "friends" }], "private"],
    [[{ path: "{any}", write: "friends" }], "owner"],
    [
      [
        { path: "{any}", write: "admin" },
        { path: "notes", write: "interact" },
      ],
      undefined,
    ],
    [[{ path: "notes/n1", read: "owner" }], undefined],
  ] as [object[], string?][]) {
    assert.equal(dataOf(rules, "notes/n1").rules.get("notes"), expected, JSON.stringify(rules));
  }
});

test("no other collection's rule opens what is private", () => {
  const data = dataOf([{ path: "user_data/{self}" }], "data/users/me/prefs");
  assert.equal(data.rules.get("user_data"), "private");
  assert.notEqual(data.collections.get("user_data"), "user_data");
  // Both patterns get the name "tasks_hpq3". "Tasks" makes it private, and the looser "own" of the
  // other doesn't replace that.
  const twins = dataOf([{ path: "Tasks", read: "owner" }, { path: "tasks_hpq3/{self}" }]);
  assert.deepEqual([...twins.rules], [["tasks_hpq3", "private"]]);
});

test("a document is keyed by its ids, and only the mover's own private data moves", () => {
  const paths = [
    "boards/b1/cards/c2",
    "data/users/me/prefs",
    "data/users/u42/prefs",
    "data/users/me",
  ];
  // The last path has three segments, so it names a collection and not a document.
  const data = dataOf([], ...paths);
  assert.deepEqual(
    paths.map((path) => recordTargetFor(data, path, "ada")),
    [
      { collection: "boards_cards_v7nl", key: "b1/c2" },
      { collection: "user_data", key: "ada/prefs" },
      undefined,
      undefined,
    ],
  );
});
