import assert from "node:assert/strict";
import { type ChildProcess, spawn } from "node:child_process";
import { once } from "node:events";
import { mkdtemp, readFile, rm } from "node:fs/promises";
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { createInterface } from "node:readline";
import { text } from "node:stream/consumers";
import { type TestContext, test } from "node:test";

/** Whatever goes wrong in a chat, it may wait for ever. */
const LIMIT = { timeout: 60_000 };

type Message = { parts: { text?: string }[] };

async function start(t: TestContext, args: string[], env: NodeJS.ProcessEnv = {}) {
  const data = await mkdtemp(join(tmpdir(), "start-"));
  const program = join(import.meta.dirname, "start.ts");
  const running: ChildProcess = spawn(process.execPath, [program, "--data", data, ...args], {
    env: { ...process.env, STAND_IN_MODEL_URL: "", ...env },
    stdio: ["ignore", "pipe", "pipe"],
  });
  t.after(async () => {
    running.kill("SIGKILL");
    await rm(data, { recursive: true, maxRetries: 10 });
  });
  return { data, running, output: running.stdout!, complaint: text(running.stderr!) };
}

test("one command carries whole chats, and Ctrl-C leaves nothing running", LIMIT, async (t) => {
  const { data, running, output, complaint } = await start(t, ["--port", "0"]);
  const lines = createInterface({ input: output })[Symbol.asyncIterator]();
  const lineWith = async (text: string) => {
    for (;;) {
      const { value, done } = await lines.next();
      if (done) assert.fail(await complaint);
      if (value.includes(text)) return value;
    }
  };
  const page = new URL((await lineWith("Open ")).replace("Open ", ""));
  await lineWith("Ctrl-C");

  const headers = { authorization: `Bearer ${page.hash.replace("#token=", "")}` };
  const ask = async <Answer>(path: string, body?: object) => {
    const method = body ? "POST" : "GET";
    const answer = await fetch(new URL(path, page), {
      method,
      headers,
      body: JSON.stringify(body),
    });
    assert.ok(answer.ok, `${path} answers ${answer.status}`);
    return (await answer.json()) as Answer;
  };
  const { items } = await ask<{ items: { id: string }[] }>("/workspaces");
  const engine = `/w/${items[0]?.id}/opencode`;
  const say = async (text: string) => {
    const { id } = await ask<{ id: string }>(`${engine}/session`, {});
    const prompt = { parts: [{ type: "text", text }] };
    const answer = await ask<Message>(`${engine}/session/${id}/message`, prompt);
    return answer.parts.map((part) => part.text).join("\n");
  };
  const elsewhere = join(data, "server.log");
  const [done, aboutDiary, aboutLog] = await Promise.all([
    say("write tea to list.txt, then run `echo engine $PPID`"),
    say("read ../diary/today.md"),
    say(`read ${elsewhere}`),
  ]);
  assert.equal(await readFile(join(data, "example", "garden", "list.txt"), "utf8"), "tea\n");
  const pid = Number(/^engine (\d+)$/m.exec(done)?.[1]);
  assert.ok(process.kill(pid, 0));
  assert.match(aboutDiary, /diary is outside this project's folders/);
  assert.match(aboutLog, /The user rejected permission/);
  const question = `The agent asks: may it read ${elsewhere}? [y/N]`;
  assert.equal(await lineWith(question), `${question} Refused: there is no terminal to answer at.`);

  running.kill("SIGINT");
  assert.deepEqual(await once(running, "exit"), [0, null]);
  assert.throws(() => process.kill(pid, 0), { code: "ESRCH" });
  await assert.rejects(fetch(page), "the server has ended too");
});

test("a mistake ends the start with a sentence that says what to do", async (t) => {
  const model = createServer((_, response) => response.writeHead(401).end("{}"));
  await once(model.listen(0, "127.0.0.1"), "listening");
  t.after(() => model.close());
  const { port } = model.address() as AddressInfo;
  const address = `http://127.0.0.1:${port}`;
  const wrongKey = { STAND_IN_MODEL_URL: address, STAND_IN_MODEL: "m", STAND_IN_MODEL_KEY: "k" };

  const mistakes: { args: string[]; env?: NodeJS.ProcessEnv; says: RegExp }[] = [
    { args: ["--port", `${port}`], says: /^Port \d+ is in use\. End what runs there, or choose/ },
    { args: ["--workspace", "/no/such"], says: /^There is no folder .+ Name one that exists/ },
    { args: ["--port", "0"], env: wrongKey, says: /refuses the key\. Check STAND_IN_MODEL_KEY/ },
  ];
  await Promise.all(
    mistakes.map(async ({ args, env, says }) => {
      const { running, complaint } = await start(t, args, env);
      assert.deepEqual(await once(running, "exit"), [1, null]);
      assert.match(await complaint, says);
    }),
  );
});
