// Through the plugin's hooks, called as the engine does, and on a real disk.
import assert from "node:assert/strict";
import { readFile, utimes, writeFile } from "node:fs/promises";
import { after, test } from "node:test";
import type { EngineClient } from "../engine-hooks.ts";
import { ombrelayPresent } from "../ombrelay-present.ts";
import { createMemberDisk } from "../testing/member-disk.ts";

const disk = await createMemberDisk();
after(() => disk.remove());
// The plugin is started without an environment argument, so the disk's variables must be in the
// process's own before a test runs.
Object.assign(process.env, disk.env);

type Step =
  | "read"
  | "write"
  | "edit"
  | "replace by patch"
  | "sub-agent writes"
  | "member saves"
  | "member puts an older file back"
  | "saved without a change"
  | "restart";

/** Plays the steps on one file. Returns the file's text, with the sentence of a refused step. */
async function play(steps: readonly Step[]) {
  const file = await disk.put("A/plan.md", "first\n");
  // Finished calls by chat, which the fake engine returns as messages. They outlive a restart,
  // whereas the new plugin instance has lost its remembered versions and has only these calls'
  // times to go by.
  const calls: Record<string, object[]> = { one: [], sub: [] };
  const client: EngineClient = {
    async call(_, path) {
      // "/session/sub/message" yields the chat "sub" and a set isList. "/session/sub" leaves
      // isList undefined and gets the chat's parent, "one".
      const [, , chat = "", isList] = path.split("/");
      if (isList) return { data: [{ info: { role: "assistant" }, parts: calls[chat] }] };
      return { data: chat === "sub" ? { parentID: "one" } : {} };
    },
  };
  const start = () => ombrelayPresent({ directory: disk.a, client });
  let hooks = await start();
  for (const [index, step] of steps.entries()) {
    if (step === "restart") {
      hooks = await start();
      continue;
    }
    if (step === "member puts an older file back") {
      await writeFile(file, `member ${index}\n`);
      // One hour back, in seconds. That is far below the start of the agent's own write less two
      // seconds, so after a restart the file counts as changed although its time isn't later than
      // the call.
      await utimes(file, new Date(), Date.now() / 1000 - 3600);
      continue;
    }
    if (step === "member saves" || step === "saved without a change") {
      const added = step === "member saves" ? `member ${index}\n` : "";
      await writeFile(file, (await readFile(file, "utf8")) + added);
      // Otherwise it might lie in the same millisecond as the agent's call.
      await utimes(file, new Date(), Date.now() / 1000 + 1);
      continue;
    }
    const sessionID = step === "sub-agent writes" ? "sub" : "one";
    const tool =
      { "replace by patch": "apply_patch", "sub-agent writes": "write" }[step as string] ?? step;
    const patchText = "*** Begin Patch\n*** Add File: plan.md\n+agent\n*** End Patch";
    const args = tool === "apply_patch" ? { patchText } : { filePath: "plan.md" };
    const call = { tool, sessionID, args };
    const began = Date.now();
    try {
      await hooks["tool.execute.before"](call, call);
    } catch (error) {
      // A refusal ends the play, so the untouched file text comes first and the refusal's sentence
      // follows it, the order the pattern below expects.
      return `${await readFile(file, "utf8")}${(error as Error).message}`;
    }
    const text = await readFile(file, "utf8");
    // The test does the tool's work itself, and must do so before the answer hook, which takes the
    // file's content at that moment as what the agent left.
    if (step === "edit") await writeFile(file, text.replace("first", "edited"));
    else if (step !== "read") await writeFile(file, `agent ${index}\n`);
    await hooks["tool.execute.answer"](call, { text: "" });
    // The span from start to end encloses the write above, so the agent's own change isn't taken
    // for somebody else's after a restart.
    const state = { status: "completed", input: args, time: { start: began, end: Date.now() } };
    calls[sessionID]?.push({ type: "tool", tool, state });
  }
  return readFile(file, "utf8");
}

// In read, member saves, edit, write, the edit passes but marks the file as unread. Its answer
// hook keeps that mark, so the write is refused.
for (const steps of [
  ["read", "member saves", "write"],
  ["write", "member saves", "write"],
  ["read", "member saves", "replace by patch"],
  ["read", "member saves", "sub-agent writes"],
  // The edit itself is sound, but doesn't show the agent what else is new.
  ["read", "member saves", "edit", "write"],
  ["read", "restart", "member saves", "write"],
  ["read", "restart", "member saves", "edit", "write"],
  ["write", "member puts an older file back", "restart", "write"],
] satisfies Step[][]) {
  test(`${steps.join(", ")}: what the member saved stays, and the agent is told to read it`, async () => {
    assert.match(await play(steps), /member \d\n.*plan\.md was not replaced: .* Read it again/s);
  });
}

// A file that the chat has neither read nor written has nothing to compare with, so the first case
// passes. A later read clears an unread mark, and after a restart it also replaces the write's
// span with one that accepts a file of any age.
for (const steps of [
  ["member saves", "write"],
  ["read", "write", "edit", "write"],
  ["read", "member saves", "read", "write"],
  ["read", "member saves", "edit", "read", "write", "write"],
  ["read", "write", "restart", "write"],
  ["write", "member puts an older file back", "read", "restart", "write"],
  ["read", "sub-agent writes"],
  // As by a program that syncs the folder.
  ["write", "saved without a change", "write"],
] satisfies Step[][]) {
  test(`${steps.join(", ")}: the agent has seen what it replaces`, async () => {
    // The last step writes its own index: six steps must end in "agent 5".
    assert.equal(await play(steps), `agent ${steps.length - 1}\n`);
  });
}

test("a chat whose messages can't be read doesn't keep the agent from writing", async () => {
  await disk.put("A/plan.md", "first\n");
  const client: EngineClient = {
    async call(_, path) {
      if (path.endsWith("/message")) throw new Error("no answer");
      return { data: {} };
    },
  };
  const hooks = await ombrelayPresent({ directory: disk.a, client });
  const call = { tool: "write", sessionID: "one", args: { filePath: "plan.md" } };
  // There is no assertion, since a refusal would reject here. The new plugin remembers no version
  // and asks for the messages, and the failed answer counts as no earlier calls.
  await hooks["tool.execute.before"](call, call);
});
