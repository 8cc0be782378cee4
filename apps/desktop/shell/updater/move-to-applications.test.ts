/*
 * Runs offerMoveToApplications with a fake app and dialog that write to one list, so each row
 * checks both whether the question was asked and whether a move followed it.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { createDialogWords } from "../windows/dialog-words.ts";
import { offerMoveToApplications } from "./move-to-applications.ts";

const usual = { platform: "darwin", scratchRun: false, isThere: false, response: 0 } as const;

for (const [what, change, expected] of [
  ["the app moves when the member agrees", {}, ["asked", "moved"]],
  ["it stays after Not Now", { response: 1 }, ["asked"]],
  ["an app in Applications doesn't ask", { isThere: true }, []],
  ["a scratch run doesn't ask", { scratchRun: true }, []],
  ["other systems don't ask", { platform: "linux" }, []],
] as const) {
  test(what, async () => {
    const { isThere, response, ...run } = { ...usual, ...change };
    const steps: string[] = [];
    const isMoved = await offerMoveToApplications({
      ...run,
      words: createDialogWords({ file: "" }).get("Plenvo"),
      app: {
        isPackaged: true,
        isInApplicationsFolder: () => isThere,
        // push returns the new length, here 2 after "asked", so this one expression notes the move
        // and answers true, as a move that worked would.
        moveToApplicationsFolder: () => steps.push("moved") > 0,
      },
      dialog: {
        async showMessageBox() {
          steps.push("asked");
          return { response };
        },
      },
    });
    assert.deepEqual(steps, expected);
    assert.equal(isMoved, steps.includes("moved"));
  });
}
