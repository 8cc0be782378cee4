/** A tool's context for tests: every question is noted, and refused where the test says so. */
import type { ToolContext } from "../tool.ts";

type Question = Parameters<ToolContext["ask"]>[0];

export function createTestContext({ refuses = "", abort = new AbortController().signal } = {}) {
  const asked: Question[] = [];
  const context: ToolContext = {
    sessionID: "ses_1",
    messageID: "msg_1",
    callID: "call_1",
    agent: "build",
    directory: "/",
    abort,
    async ask(question) {
      asked.push(question);
      if (question.permission === refuses) throw new Error("refused");
    },
    metadata() {},
  };
  return { context, asked };
}
