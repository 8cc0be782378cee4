// What the app adds to the time until the agent's first word: page, proxy, plugins, rail and gateway.
import { writeFile } from "node:fs/promises";
import { join } from "node:path";
import { createTestClient, credentials } from "../../stand-ins/engine/src/fixture-engine.ts";
import { runApp, type TestApp } from "../app-tests/start-app.ts";
import type { Line } from "./lines.ts";
import { compare, timed } from "./measuring.ts";
import { makeFolder, startProgram } from "./processes.ts";

/** The first piece of the stand-in model's reply to a greeting. Later ones wait for the engine's timer. */
const FIRST_WORD = "I don";

/** Runs in the page, so that the driver's own round trips don't count. */
const TIME_FIRST_WORD = `window.firstWord = new Promise((resolve) => {
  const log = document.querySelector('[role="log"]');
  const replies = () => log.textContent.split(${JSON.stringify(FIRST_WORD)}).length;
  const before = replies();
  let sentAt;
  addEventListener("keydown", () => (sentAt = performance.now()), { capture: true, once: true });
  const observer = new MutationObserver(() => {
    if (replies() === before) return;
    observer.disconnect();
    resolve(performance.now() - sentAt);
  });
  observer.observe(log, { subtree: true, childList: true, characterData: true });
}), undefined`;

export async function measureFirstWord(): Promise<Line[]> {
  await using started = new AsyncDisposableStack();
  const app = await runApp(started, { packaged: true });
  await app.newChat();
  await app.ask("use tickets.list");

  async function inApp() {
    await app.page.evaluate(TIME_FIRST_WORD);
    await app.ask("hello");
    return app.page.evaluate<number>("firstWord");
  }
  const { ours, theirs } = await compare(15, inApp, await startBareEngine(started, app));
  return [
    {
      what: "from Send to the first word on the page, more than",
      against: "the engine without plugins",
      value: ours - theirs,
      unit: "ms",
      from: `${ours.toFixed(0)} - ${theirs.toFixed(0)}`,
      aim: { atMost: 30 },
    },
  ];
}

/** Returns a function that times one prompt to an engine that calls the cloud's model itself. */
async function startBareEngine(started: AsyncDisposableStack, { cloud }: TestApp) {
  const { path } = started.use(await makeFolder());
  const headers = {
    authorization: `Bearer ${cloud.accessToken}`,
    "x-brivane-org": cloud.organizationId,
  };
  const listed = await fetch(`${cloud.modelApi}/models`, { headers });
  const { data } = (await listed.json()) as { data: [{ id: string }] };
  const options = { baseURL: cloud.modelApi, headers };
  const configFile = join(path, "config.json");
  const provider = { direct: { options, models: { [data[0].id]: {} } } };
  await writeFile(configFile, JSON.stringify({ provider }));
  const { username, password } = credentials;
  const { sent: port } = started.use(
    await startProgram("engine-with-chats", path, username, password, 0, configFile),
  );

  const engine = createTestClient(`http://127.0.0.1:${port}`, path);
  const events = await engine.events({ after: (stop) => started.defer(stop) });
  const chat = await engine.newSession();
  return async () => {
    const ms = await timed(async () => {
      void engine.begin(chat, "hello");
      while (!JSON.stringify(await events.next()).includes(FIRST_WORD));
    });
    await events.until("session.idle");
    return ms;
  };
}
