/*
 * Checks which workspace is picked from another server's answer, by folder or, without one, by the
 * active id.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { selectOmbrelayWorkspaceForConnection } from "./remote-choice.ts";

const listed = {
  items: [
    { id: "a", path: "/data/a" },
    { id: "b", opencode: { directory: "D:\\data\\b\\" } },
    "noise",
    { id: "c", directory: "/data/c/" },
  ],
  activeId: "b",
};

// Without an activeId the first workspace is taken. "D:/data/b" matches since both spellings are
// compared as "D:/data/b"; "/" shrinks to an empty text that equals no listed folder.
for (const { answer = listed, directory, chosen } of [
  { chosen: "b" },
  { answer: { ...listed, activeId: "gone" }, chosen: "a" },
  { answer: { workspaces: listed.items }, chosen: "a" },
  { directory: "D:/data/b", chosen: "b" },
  { directory: " /data/c", chosen: "c" },
  { directory: "/data", chosen: undefined },
  { directory: "/", chosen: undefined },
  { answer: [], chosen: undefined },
]) {
  test(`of ${JSON.stringify(answer).slice(0, 20)} the folder ${directory} means ${chosen}`, () => {
    assert.equal(selectOmbrelayWorkspaceForConnection(answer, directory)?.["id"], chosen);
  });
}
