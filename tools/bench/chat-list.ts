/*
 * Times the same chat list from two servers, the shipped one and the engine behind it, each over
 * one kept-alive connection. The engine starts first, because its port goes into the shipped
 * server's arguments. Both are then compared twice: with the list left alone, and with one chat
 * renamed before each of our requests.
 */
import type { Line } from "./lines.ts";
import { openLoad } from "./load.ts";
import { asRatioOfTimes, compare } from "./measuring.ts";
import { beforeEngine, makeFolder, startProgram, startShipped, TOKEN } from "./processes.ts";

const CHATS = 10_000;
const USERNAME = "engine";
const PASSWORD = "bench-password";

export async function measureChatList(): Promise<Line[]> {
  await using folder = await makeFolder();
  const credentials = [USERNAME, PASSWORD];
  await using engine = await startProgram("engine-with-chats", folder.path, ...credentials, CHATS);
  await using shipped = await startShipped(folder.path, [
    ...beforeEngine(engine.sent),
    ...["--opencode-username", USERNAME, "--opencode-password", PASSWORD],
  ]);

  const asClient = { authorization: `Bearer ${TOKEN}` };
  const answer = await fetch(`http://127.0.0.1:${shipped.port}/workspaces`, { headers: asClient });
  const { items } = (await answer.json()) as { items: { id: string }[] };
  const path = `/workspace/${items[0]?.id}/sessions`;
  const ours = await openLoad({ port: shipped.port, path, headers: asClient }, 1);
  const basic = Buffer.from(`${USERNAME}:${PASSWORD}`).toString("base64");
  const asServer = { authorization: `Basic ${basic}`, "x-opencode-directory": folder.path };
  const theirs = await openLoad({ port: engine.sent, path: "/session", headers: asServer }, 1);
  // A single request's rate turned back into its time: 200 per second means 1000 / 200 = 5 ms.
  const msFor = async (load: typeof ours) => 1000 / (await load.askTimes(1));

  let changes = 0;
  /** Gives the chat that comes last a new title, which brings it to the front. */
  async function changeOne(): Promise<void> {
    // Goes straight to the engine, so the rename doesn't pass through the shipped server. The
    // counter makes each title differ from the one before.
    const engineAddress = `http://127.0.0.1:${engine.sent}/session`;
    const last = await fetch(`${engineAddress}?start=${CHATS - 1}`, { headers: asServer });
    const [chat] = (await last.json()) as { id: string }[];
    const body = JSON.stringify({ title: `Renamed ${++changes}` });
    await fetch(`${engineAddress}/${chat?.id}`, { method: "PATCH", headers: asServer, body });
  }

  const lines: Line[] = [];
  for (const [when, prepare] of [
    ["", async () => {}],
    [", one of them changed since", changeOne],
  ] as const) {
    const times = await compare(
      30,
      async () => {
        // Runs before the load's own clock starts, so the rename is not part of our figure.
        await prepare();
        return msFor(ours);
      },
      () => msFor(theirs),
    );
    lines.push({
      what: `listing a workspace's ${CHATS} chats${when}`,
      against: "the engine's own answer",
      ...asRatioOfTimes(times),
      aim: { atMost: 1.3 },
    });
  }
  ours.close();
  theirs.close();
  return lines;
}
