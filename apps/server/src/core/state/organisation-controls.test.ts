/*
 * Checks how the cloud's answer becomes control values, and what those values then deny. The table
 * of answers covers the parsing; the cases after it pass values in directly, where a control that
 * is not named counts as on.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import {
  orgControlDenies,
  orgControlOffServers,
  orgControlRefusals,
  orgControlsFromAnswer,
  orgControlsPromptLine,
} from "./organisation-controls.ts";

// `says` holds only what differs from the defaults, so `{}` means all on, while undefined means no
// usable answer. A null falls back to the default through `??`, but "ask" is a value and comes out
// as off.
for (const { answer, says } of [
  { answer: { telemetryLevel: "errors" }, says: {} },
  { answer: { telemetryLevel: "errors", allowBrowser: true }, says: {} },
  {
    answer: { telemetryLevel: "off", allowShellCommands: false, allowBrowser: true },
    says: { allowShellCommands: false },
  },
  // A later cloud's value must neither allow anything nor hold up the other controls.
  {
    answer: { telemetryLevel: "errors", allowShellCommands: "ask", allowBrowser: false },
    says: { allowShellCommands: false, allowBrowser: false },
  },
  { answer: { telemetryLevel: "errors", allowBrowser: null }, says: {} },
  // Not a response of the cloud, so the stored controls stay.
  { answer: null, says: undefined },
  { answer: [], says: undefined },
  { answer: { allowBrowser: true }, says: undefined },
  { answer: { telemetryLevel: 1, allowBrowser: true }, says: undefined },
]) {
  test(`the answer ${JSON.stringify(answer)} says ${JSON.stringify(says)}`, () => {
    assert.deepEqual(orgControlsFromAnswer(answer), says);
  });
}

test("what is switched off is denied, named to the agent and refused with a sentence", () => {
  const values = { allowComputerUse: false, allowBrowser: false, allowWebAccess: true };
  assert.deepEqual(orgControlDenies(values), { "web_*": "deny", "computer-use_*": "deny" });
  assert.deepEqual(orgControlOffServers(values), ["computer-use"]);
  // Titles follow the order of `ENGINE_CONTROLS`, not of `values`: Browser comes first here, and
  // is entry 0 of the refusals below.
  assert.match(orgControlsPromptLine(values) ?? "", /switched off: Browser, Computer use\. The/);
  assert.deepEqual(orgControlRefusals(values)[0], {
    tools: ["web_*"],
    sentence: "Your organization administrator has turned off the browser.",
  });
});

test("with nothing switched off there is nothing to deny or to say", () => {
  assert.deepEqual(orgControlDenies({}), {});
  assert.equal(orgControlsPromptLine({ allowBrowser: true }), undefined);
});
