/*
 * Drives the waiting messages with promises that the tests settle by hand, so that the order of
 * events doesn't depend on timing. The first test holds four messages back together and then
 * releases them step by step. The second lets a message get past its wait and stops it while it is
 * being sent, with a recording engine to show what is asked of it.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import type { ServerConfig } from "../../core/config/server-config.ts";
import type { WorkspaceInfo } from "../../core/config/workspace-info.ts";
import { startRecordingEngine } from "../../core/engine-client/testing/recording-engine.ts";
import { until } from "../../testing/until.ts";
import { createWaitingMessages } from "./waiting-messages.ts";

test("messages that waited together reach their chat in the order they were sent", async () => {
  const workspace = { id: "ws_1", workspaceType: "remote" } as WorkspaceInfo;
  const [connectors, attachment, turn] = [1, 2, 3].map(() => Promise.withResolvers<void>());
  const { hold } = createWaitingMessages({
    config: { workspaces: [workspace] } as unknown as ServerConfig,
    getReadyForMessage: () => connectors!.promise,
  });
  const taken: string[] = [];
  const send = (words: string, chat: string, isHandedOver: boolean, sent?: Promise<void>) =>
    hold({ workspace, chat, isHandedOver }, async () => {
      await sent;
      taken.push(words);
    });

  const sent = [
    send("Here is the brief.", "ses_1", true, attachment!.promise),
    send("Keep it short.", "ses_1", true),
    send("the end of a turn", "ses_2", false, turn!.promise),
    send("One thing more.", "ses_2", true),
  ];
  connectors!.resolve();
  await until(() => taken.length > 0);
  // "Keep it short." is stuck behind the attachment in its chat. In the other chat, the first
  // message isn't marked as handed over, so its place in the queue ends once the engine is ready,
  // and its unfinished turn holds nobody up.
  assert.deepEqual(taken, ["One thing more."]);

  attachment!.resolve();
  turn!.resolve();
  await Promise.all(sent);
  assert.ok(taken.indexOf("Here is the brief.") < taken.indexOf("Keep it short."), String(taken));
});

test("a message that was on its way to the engine when the member pressed Stop is stopped there", async (t) => {
  const { baseUrl, asked } = await startRecordingEngine(t, { "POST /session/ses_1/abort": true });
  const workspace = { id: "ws_1", workspaceType: "remote", baseUrl } as WorkspaceInfo;
  const { hold, stop } = createWaitingMessages({
    config: { workspaces: [workspace] } as unknown as ServerConfig,
    async getReadyForMessage() {},
  });
  // The stop comes from within the send, when the wait is already over and can't be rejected any
  // more. The send still settles, and only then does the aborted signal lead to the call that ends
  // the chat's work.
  await hold({ workspace, chat: "ses_1", isHandedOver: true }, async () => stop(() => true));
  assert.deepEqual(
    asked.map(({ request }) => request),
    ["POST /session/ses_1/abort"],
  );
});
