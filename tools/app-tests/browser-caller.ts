// Calls the browser's verbs through the local server's route, as the engine's tools do.
import { join } from "node:path";

type Server = { baseUrl?: string | null; clientToken?: string | null };
type Answer = { text: string; png: string; tab_id: string; message?: string; notice?: string };

/** The uid of the first line of a snapshot that holds these words. */
export function uidOf(snapshot: string, words: string): number {
  const line = snapshot.split("\n").find((candidate) => candidate.includes(words));
  if (!line) throw new Error(`The snapshot has no ${words}:\n${snapshot}`);
  return Number(/\[(\d+)\]/.exec(line)![1]);
}

/** A refusal rejects with the sentence that the agent would read. */
export function createBrowserCaller(server: Server, scratchRoot: string, id: string) {
  const chat = { id, directory: join(scratchRoot, "ws_0123456789ab") };

  async function post(path: string, args: object, signal?: AbortSignal): Promise<Answer> {
    const response = await fetch(`${server.baseUrl}/app/${path}`, {
      method: "POST",
      headers: { authorization: `Bearer ${server.clientToken}` },
      body: JSON.stringify({ args, chat }),
      signal,
    });
    const answer = (await response.json()) as Answer;
    if (!response.ok) throw new Error(answer.message);
    return answer;
  }
  const call = (verb: string, args = {}, signal?: AbortSignal) =>
    post(`browser/${verb}`, args, signal);
  const text = async (verb: string, args = {}) => (await call(verb, args)).text;
  const act = (action: string, args = {}) => text("act", { action, ...args });
  const uid = async (words: string) => uidOf(await text("snapshot"), words);

  return {
    ...chat,
    call,
    text,
    act,
    uid,
    click: async (words: string) => text("click", { uid: await uid(words) }),
    fill: async (words: string, value: string) => text("fill", { uid: await uid(words), value }),
    endTurn: () => post("browser-turn-ended", {}),
    /** Opens the page, waits for it and returns its tab's id. */
    async visit(url: string) {
      const { tab_id } = await call("open", { url });
      await act("wait", { seconds: 30 });
      return tab_id;
    },
  };
}
