/*
 * Runs each step as a subtest, in order. A failed subtest doesn't reject, so a flag set after the
 * step decides whether to go on.
 */
import { test } from "node:test";
import { membersDay } from "./members-day.ts";
import { startApp } from "./start-app.ts";

const app = await startApp({ packaged: true, signedIn: false });

test("a member's day in the packaged app", async (t) => {
  for (const [name, step] of Object.entries(membersDay(app))) {
    let isDone = false;
    await t.test(name, async () => {
      await step();
      isDone = true;
    });
    // The later steps would only wait in vain.
    if (!isDone) break;
  }
});
