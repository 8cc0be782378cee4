// What the labelling model is asked about a chat, and what is taken from its answer.
import { jsonIn } from "@ombrelay/foundation/values/json-text";
import { fieldsOf } from "@ombrelay/foundation/values/plain-object";
import { USAGE_NAMED_JOB_IDS, type UsageJob } from "@ombrelay/types/usage-lists";
import { wordsIn } from "./memory.ts";

export type MemberMessage = {
  /** When the engine created it. */
  at: number;
  text: string;
  fileKinds: string[];
  providerId: string | null;
  modelId: string | null;
};

const MAX_MESSAGES = 20;
const MESSAGE_START_CHARS = 1000;
const MESSAGE_END_CHARS = 500;

/** What the member wrote and attached, out of the engine's messages of a chat. */
export const memberMessages = (messages: readonly { info: object; parts: object[] }[]) =>
  messages.flatMap(({ info, parts }): MemberMessage[] => {
    const fields = fieldsOf(info);
    const at = fieldsOf(fields["time"])["created"];
    if (fields["role"] !== "user" || typeof at !== "number") return [];
    const texts: string[] = [];
    const fileKinds: string[] = [];
    for (const { type, text, synthetic, ignored, filename } of parts.map(fieldsOf)) {
      const isTyped = type === "text" && synthetic !== true && ignored !== true;
      if (isTyped && typeof text === "string" && text.trim()) texts.push(text.trim());
      if (type === "file" && typeof filename === "string") fileKinds.push(fileKindOf(filename));
    }
    if (texts.length === 0 && fileKinds.length === 0) return [];
    const idOf = (key: string) =>
      [fieldsOf(fields["model"])[key], fields[key]].find((id) => typeof id === "string") ?? null;
    const text = texts.join("\n\n");
    return [{ at, text, fileKinds, providerId: idOf("providerID"), modelId: idOf("modelID") }];
  });

const DOCUMENT_ENDINGS = ["docx", "pptx", "xlsx", "pdf", "md", "csv", "txt", "html"];
const IMAGE_ENDINGS = ["png", "jpg", "jpeg", "gif", "webp", "svg", "heic"];

function fileKindOf(name: string): string {
  const ending = name.slice(name.lastIndexOf(".") + 1).toLowerCase();
  if (DOCUMENT_ENDINGS.includes(ending)) return ending;
  return IMAGE_ENDINGS.includes(ending) ? "image" : "other";
}

export function labelRequest(counted: readonly string[], messages: readonly MemberMessage[]) {
  const paragraphs = messages.slice(-MAX_MESSAGES).map(({ text, fileKinds }) => {
    const files = fileKinds.length > 0 ? ` (with files: ${fileKinds.join(", ")})` : "";
    return `Message${files}:\n${cappedMessage(text)}`;
  });
  const known = `Jobs already counted for this chat: ${counted.join(", ") || "none"}.`;
  return [known, ...paragraphs].join("\n\n");
}

/** Keeps the end too, since the request often follows what was pasted. */
const cappedMessage = (text: string) =>
  text.length <= MESSAGE_START_CHARS + MESSAGE_END_CHARS
    ? text
    : `${text.slice(0, MESSAGE_START_CHARS)}\n[...]\n${text.slice(-MESSAGE_END_CHARS)}`;

/** The listed jobs that the answer names; null when it can't be read. Any other word is dropped. */
export function parseJobs(answer: string): UsageJob[] | null {
  const start = answer.indexOf("{");
  if (start < 0) return null;
  const { jobs } = fieldsOf(jsonIn(answer.slice(start, answer.lastIndexOf("}") + 1)));
  return Array.isArray(jobs) ? wordsIn(jobs, USAGE_NAMED_JOB_IDS) : null;
}
