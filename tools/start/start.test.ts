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

test("one command carries a whole chat, and Ctrl-C leaves nothing running", async (t) => {
  const { data, running, output, complaint } = await start(t, ["--port", "0"]);
  let page: URL | null = null;
  for await (const line of createInterface({ input: output })) {
    page ??= URL.parse(line.replace("Open ", ""));
    if (line.includes("Ctrl-C")) break;
  }
  if (!page) return assert.fail(await complaint);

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
  const { id } = await ask<{ id: string }>(`${engine}/session`, {});
  const prompt = { type: "text", text: "write tea to list.txt, then run `echo engine $PPID`" };
  const answer = await ask<Message>(`${engine}/session/${id}/message`, { parts: [prompt] });
  assert.equal(await readFile(join(data, "example", "garden", "list.txt"), "utf8"), "tea\n");
  const said = answer.parts.map((part) => part.text).join("\n");
  const pid = Number(/^engine (\d+)$/m.exec(said)?.[1]);
  assert.ok(process.kill(pid, 0));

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
