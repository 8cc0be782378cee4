/*
 * Checks the browser tools, the hook for a turn's end and the rules for attaching files, without a
 * desktop or a real server. The tools and the hook get a fetch function made by the test, which
 * plays the server's answer or records what was posted. The attaching test calls its function
 * directly, on real files and links in a temporary folder, because its rules depend on where a
 * link leads.
 */
import assert from "node:assert/strict";
import { readFile, realpath, symlink } from "node:fs/promises";
import { join } from "node:path";
import { test } from "node:test";
import { temporaryFolder } from "@ombrelay/foundation/testing/temporary-folder";
import type { ToolContext } from "../engine-hooks.ts";
import { attachableFiles } from "./attachable-files.ts";
import { createTurnEndHook } from "./requests.ts";
import { createBrowserTools } from "./tools.ts";

const SERVER = {
  serverUrl: "http://server",
  serverToken: "token",
  // Here a chat is its own topmost chat, as no test needs a sub-agent.
  chatOfCall: async (chat: string) => chat,
};
const contextIn = (directory: string) => ({ sessionID: "ses", directory }) as ToolContext;

// One body for each step of the fallback in postVerb: the message field of a JSON answer, then the
// raw text, then a sentence with the status.
for (const [body, sentence] of [
  ['{"message":"The tab is closed."}', "The tab is closed."],
  ["Bad gateway", "Bad gateway"],
  ["", "The built-in browser did not answer (HTTP 502)."],
]) {
  test(`the agent reads a refusal as "${sentence}"`, async () => {
    const fetch = async () => new Response(body, { status: 502 });
    const { web_snapshot } = createBrowserTools({ ...SERVER, fetch });
    await assert.rejects(web_snapshot!.execute({}, contextIn(".")), { message: sentence });
  });
}

test("two screenshots of one millisecond are both kept", async (t) => {
  const folder = await temporaryFolder(t);
  // Sends the screenshots to the temporary folder instead of the real scratch folder.
  process.env.OMBRELAY_SCRATCH_ROOT = folder;
  t.after(() => delete process.env.OMBRELAY_SCRATCH_ROOT);
  // The clock stands still, so both calls begin with the same stamp. The mocked date starts at 0:
  // one file becomes web-screenshot-0.png, and the other finds that name taken and moves on to 1.
  t.mock.timers.enable({ apis: ["Date"] });
  const pictures = ["one", "two"];
  const fetch = async () => Response.json({ png: btoa(pictures.shift()!) });
  const { web_screenshot } = createBrowserTools({ ...SERVER, fetch });
  const answers = await Promise.all(
    [0, 1].map(() => web_screenshot!.execute({}, contextIn(folder))),
  );
  const kept = answers.map((answer) => readFile(answer.replace("Screenshot saved: ", ""), "utf8"));
  assert.deepEqual(await Promise.all(kept), ["one", "two"]);
});

test("only a chat that has become idle ends a turn, and a server that is gone is no failure", async () => {
  const posted: unknown[] = [];
  const hook = createTurnEndHook({
    ...SERVER,
    // Records the body and fails in one step: push returns the new length, which becomes the
    // reason of the rejection. The hook must swallow it.
    fetch: (_url, { body }) => Promise.reject(posted.push(body)),
  });
  // The status also serves as the chat's ID, so the posted body shows which of the two events got
  // through.
  for (const type of ["busy", "idle"]) {
    await hook({
      event: { type: "session.status", properties: { sessionID: type, status: { type } } },
    });
  }
  assert.deepEqual(posted, ['{"chat":{"id":"idle"}}']);
});

test("a file is attached only when the agent may read it without a question", async (t) => {
  const files = { "chat/cv.pdf": "", "chat/.env": "", "elsewhere/key": "" };
  const folder = await realpath(await temporaryFolder(t, files));
  const directory = join(folder, "chat");
  // Each link tests another half of the check. "out" lies in the chat's folder but leads outside
  // it, "harmless.txt" hides a file that needs a question, and "cv.env" has a name that needs one
  // although its target doesn't.
  await symlink(join(folder, "elsewhere/key"), join(directory, "out"));
  await symlink(".env", join(directory, "harmless.txt"));
  await symlink("cv.pdf", join(directory, "cv.env"));
  const allowed = [
    { permission: "*", pattern: "*", action: "allow" },
    { permission: "read", pattern: "*.env", action: "ask" },
  ];
  const attach = (file: string, rules: unknown = allowed) =>
    attachableFiles({ files: [file], directory, rules, env: {} });

  assert.deepEqual(await attach("cv.pdf"), [join(directory, "cv.pdf")]);
  await assert.rejects(attach("out"), /\[outside-folders\] .*key is outside/);
  await assert.rejects(attach("harmless.txt"), /asks the member before it reads .*\.env/);
  await assert.rejects(attach("cv.env"), /asks the member/);
  // The folder itself passes the checks of place and permission, and fails only because it is not
  // a regular file.
  await assert.rejects(attach("."), /is not a file/);
  // A rule without its permission and pattern doesn't fit the schema, and rules that can't be read
  // refuse even a harmless file.
  await assert.rejects(
    attach("cv.pdf", [{ action: "allow" }]),
    /could not read the agent's permissions/,
  );
});
