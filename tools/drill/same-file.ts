// Two windows and the agent change the same file at the same time.
import { type Ask, Refused } from "./caller.ts";
import type { Scene } from "./scene.ts";

const PATH = "together.md";
const AGENT_LINES = 25;
const AGENT_WORK = `for n in $(seq ${AGENT_LINES}); do echo "agent $n" >> ${PATH}; sleep 0.1; done`;

type Text = { content: string; updatedAt: number };

/** Returns each line that was told to be saved and that is gone. */
export async function changeTogether({ ask, agent, workspace }: Scene): Promise<string[]> {
  const route = `/workspace/${workspace}/files/content`;
  const load = () => ask<Text>(`GET ${route}?path=${PATH}`);
  await ask(`POST ${route}`, { path: PATH, content: "", force: true });

  const saved: string[] = [];
  const done = new AbortController();
  const windows = ["left", "right"].map(async (window) => {
    for await (const line of keepAdding(ask, route, window, await load(), done.signal)) {
      saved.push(line);
    }
  });
  try {
    await agent.work(`run \`${AGENT_WORK}\``);
  } finally {
    done.abort();
    await Promise.all(windows);
  }
  const lines = (await load()).content.split("\n");
  return saved
    .filter((line) => !lines.includes(line))
    .map((line) => `"${line}" was saved, and lost`);
}

async function* keepAdding(ask: Ask, route: string, window: string, text: Text, end: AbortSignal) {
  let { content, updatedAt } = text;
  for (let count = 1; !end.aborted; count += 1) {
    const line = `${window} ${count}`;
    const next = `${content}${line}\n`;
    try {
      // Like a window, it goes on from what it saved, and loads only after a conflict.
      const answer = await ask<Text>(`POST ${route}`, {
        path: PATH,
        content: next,
        baseUpdatedAt: updatedAt,
      });
      [content, updatedAt] = [next, answer.updatedAt];
      yield line;
    } catch (error) {
      if (!(error instanceof Refused && error.status === 409)) throw error;
      ({ content, updatedAt } = await ask<Text>(`GET ${route}?path=${PATH}`));
    }
  }
}
