// Judges what is to be printed as the agent's own read of it would be judged. The chat's folder and
// the agent's rules come from the engine, never from the request: the agent's shell can post too.
import { stat } from "node:fs/promises";
import { resolve } from "node:path";
import type { Environment } from "@ombrelay/foundation/process/environment-values";
import { fieldsOf } from "@ombrelay/foundation/values/plain-object";
import { textOf } from "@ombrelay/foundation/values/texts";
import type { PrintOutcome, PrintPort } from "../../core/desktop-slots/print-port.ts";
import type { ChatPlace } from "../../core/engine-client/chats-of-projects.ts";
import { ruleAction } from "../../core/engine-client/permission-rules.ts";
import { guardedPath } from "../../opencode-plugins/folder-guards/guards.ts";

type Rules = Parameters<typeof ruleAction>[0];
type Chat = { sessionID: string; directory: string; rules?: Rules };

type Needs = {
  port: PrintPort;
  chatOf(chatId: string, messageId?: string): Promise<ChatPlace | undefined>;
  /** The places that the engine's plugins are told. */
  env: Environment;
};

/** Throws with a sentence for the agent. */
export async function printForChat(
  body: Record<string, unknown>,
  signal: AbortSignal,
  { port, chatOf, env }: Needs,
): Promise<PrintOutcome> {
  const { id, message } = fieldsOf(body.chat);
  const place = await chatOf(textOf(id) ?? "", textOf(message));
  if (!place?.directory) throw notPrinted("Brivane Plenvo could not find this chat's folder");
  const chat = { sessionID: place.topChat, directory: place.directory, rules: place.rules };

  const html = await printableHtml(textOf(body.html), chat, env);
  const named = textOf(body.beside);
  const beside = named ? await printableHtml(named, chat, env) : undefined;
  const mayRead = (path: string) => readablePath(path, chat, env).then(Boolean, () => false);
  return port.print(html, signal, mayRead, beside);
}

const notPrinted = (reason: string) => new Error(`${reason}, so nothing was printed.`);

async function printableHtml(path: string | undefined, chat: Chat, env: Environment) {
  if (!path) throw notPrinted("No HTML file was given");
  const real = await readablePath(path, chat, env);
  if (!/\.html?$/i.test(real)) throw notPrinted(`${real} is not an HTML file`);
  const found = await stat(real).catch(() => undefined);
  if (!found?.isFile()) throw notPrinted(`${real} is not a file`);
  return real;
}

/** The real path of a file that the agent may read without asking. Throws for any other. */
async function readablePath(path: string, { rules, ...chat }: Chat, env: Environment) {
  const real = await guardedPath("read", path, chat, env);
  if (!rules) throw notPrinted("Brivane Plenvo could not read the agent's permissions");
  const spellings = [resolve(chat.directory, path), real];
  if (spellings.every((spelling) => ruleAction(rules, "read", spelling) === "allow")) return real;
  throw new Error(
    `The read tool asks the member before it reads ${real}, so it was not printed. Do not print it with another tool or a command. Carry on with the rest of the task, and when you answer, say ${real} was not printed.`,
  );
}
