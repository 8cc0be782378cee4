// Asks a model that sees images about one that was attached, through the app's model proxy.
import { readFile } from "node:fs/promises";
import { extname, join } from "node:path";
import { firstExisting } from "@ombrelay/foundation/files/first-existing";
import type { Environment } from "@ombrelay/foundation/process/environment-values";
import { messageOf } from "@ombrelay/foundation/values/errors";
import { fieldsOf } from "@ombrelay/foundation/values/plain-object";
import { nonBlank, textsIn } from "@ombrelay/foundation/values/texts";
import { attachmentsDirFor } from "../../agent/environment/scratch-and-inbox.ts";
import { openInside } from "../../core/real-paths/real-paths.ts";
import { BRIVANE_PROVIDER_ID, BRIVANE_PROXY_PREFIX } from "../../core/state/model-provider.ts";
import { IMAGE_EXTENSIONS } from "../attached-files/file-part.ts";
import { folderNameOfChat } from "../attached-files/kept-copies.ts";
import type { EngineClient } from "../engine-hooks.ts";
import { callLocalServer } from "../loopback-call.ts";
import type { PresentContext } from "../present/feature.ts";

const LIMIT_MS = 90_000;
/** Room for the model's reasoning and a full page of text. The model proxy sets no limit here. */
const REPLY_TOKENS = 8000;

const NO_MODEL = "None of the organisation's models can see images, so it can't be looked at.";

/** A sub-agent also finds the images of the chat that it works for. */
export async function findKeptImage(context: PresentContext, chat: string, reference: string) {
  const directory = attachmentsDirFor(context.directory, context.env);
  const chats = /^img_[0-9a-f]{8}$/.test(reference) ? [chat, await context.chatOfCall(chat)] : [];
  const names = [...IMAGE_EXTENSIONS.values()].map((extension) => reference + extension);
  const path = firstExisting(
    chats.flatMap((one) => names.map((name) => join(directory, folderNameOfChat(one), name))),
  );
  if (path) return path;
  throw new Error(
    `No image "${reference}" is attached to this chat. Use the reference in its line.`,
  );
}

/** Throws a sentence for the model when there is no answer. */
export async function askAboutImage(
  { client, directory, env }: PresentContext,
  path: string,
  question: string,
  abort?: AbortSignal,
): Promise<string> {
  const model = await modelThatSees(client, env);
  if (!model) throw new Error(NO_MODEL);
  try {
    const url = await dataUrlOf(attachmentsDirFor(directory, env), path);
    const content = [
      { type: "text", text: question },
      { type: "image_url", image_url: { url } },
    ];
    const signal = AbortSignal.any([AbortSignal.timeout(LIMIT_MS), ...(abort ? [abort] : [])]);
    const request = {
      model,
      stream: false,
      max_tokens: REPLY_TOKENS,
      messages: [{ role: "user", content }],
    };
    const route = `${BRIVANE_PROXY_PREFIX}/chat/completions`;
    const { choices } = await callLocalServer(route, { body: request, env, signal });
    const answer = nonBlank(Array.isArray(choices) && choices[0]?.message?.content);
    if (!answer) throw new Error("The model gave no answer.");
    return answer;
  } catch (error) {
    throw new Error(`Looking at it failed: ${messageOf(error)}`, { cause: error });
  }
}

/** The organisation's model for images; else its chat model if that sees; else the first that does. */
async function modelThatSees(client: EngineClient, env: Environment): Promise<string | undefined> {
  const signal = AbortSignal.timeout(LIMIT_MS);
  const chosen = await callLocalServer("/app/model", { env, signal }).catch(() => undefined);
  const { image, chat } = fieldsOf(chosen?.["model"]);
  if (nonBlank(image)) return String(image);
  const seeing = await modelsThatSee(client);
  return seeing.find((id) => id === chat) ?? seeing[0];
}

async function modelsThatSee(client: EngineClient): Promise<string[]> {
  const { data, error } = await client.call("GET", "/config");
  if (!data) throw new Error("The engine did not say which models it has.", { cause: error });
  const provider = fieldsOf(fieldsOf(fieldsOf(data)["provider"])[BRIVANE_PROVIDER_ID]);
  return Object.entries(fieldsOf(provider["models"]))
    .filter(([, model]) => {
      const { modalities, attachment } = fieldsOf(model);
      const input = fieldsOf(modalities)["input"];
      return input ? textsIn(input).includes("image") : attachment === true;
    })
    .map(([id]) => id);
}

/** A link planted in place of the image must not send another file to the model. */
async function dataUrlOf(attachments: string, path: string): Promise<string> {
  await using file = await openInside(attachments, path);
  if (!file) throw new Error("The image is no longer there.");
  const [mime] = [...IMAGE_EXTENSIONS].find(([, extension]) => extension === extname(path)) ?? [];
  return `data:${mime};base64,${await readFile(file, "base64")}`;
}
