// What the chat log says for the engine's messages.

export type Entry = { role: string; content: string };

type Part = { type?: string; text?: string };
type Failure = { name?: string; message?: string; data?: { message?: string } };
export type Message = { info?: { role?: string; error?: Failure }; parts?: Part[] };

export const NO_MESSAGES: Entry = { role: "system", content: "No messages yet." };

export function entriesOf(messages: Message[] | undefined): Entry[] {
  // Undefined, as apiFetch gives for an empty response, is treated like an empty list.
  if (!messages?.length) return [NO_MESSAGES];
  return messages.map(({ info, parts = [] }) => {
    const texts = parts.filter(({ type }) => type === "text").map(({ text }) => text);
    const failure = info?.error;
    // The nested message wins over the outer one, and the bare name comes last. It is added after
    // the texts, so a partial answer stays above its error.
    if (failure) texts.push(failure.data?.message ?? failure.message ?? failure.name);
    const content = texts.length > 0 ? texts.join("\n") : JSON.stringify(parts, null, 2);
    return { role: info?.role ?? "message", content };
  });
}
