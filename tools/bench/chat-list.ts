import type { Line } from "./lines.ts";
import { openLoad } from "./load.ts";
import { compare } from "./measuring.ts";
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
  const msFor = async (load: typeof ours) => 1000 / (await load.askTimes(1));

  const times = await compare(
    40,
    () => msFor(ours),
    () => msFor(theirs),
  );
  ours.close();
  theirs.close();
  return [
    {
      what: `listing a workspace's ${CHATS} chats`,
      against: "the engine's own answer",
      value: times.ratio,
      from: `${times.ours.toFixed(0)} : ${times.theirs.toFixed(0)} ms`,
      aim: { atMost: 1.3 },
    },
  ];
}
