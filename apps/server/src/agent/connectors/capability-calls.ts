// What the capability relay and the engine plugin that calls it both know.
import { jsonIn } from "@ombrelay/foundation/values/json-text";
import { fieldsOf, isRecord } from "@ombrelay/foundation/values/plain-object";
import type { AttachFacts, SendFacts } from "@ombrelay/types/capabilities";

export const CLOUD_CAPABILITY_ROUTE = "/app/cloud-capability";

/** The mail connection's tools that put a file on a draft, and that send a draft. */
export const ATTACH_TOOL = "add_attachment";
export const SEND_DRAFT_TOOL = "send_draft";

/** The organisation names its connections, so only the tool's part of the name is known. */
export const capabilityToolIs = (capability: string, tool: string): boolean =>
  capability.endsWith(`.${tool}`) && !/^(skill|plugin):/.test(capability);

export type ToolResult = {
  content: { type: string; text?: string }[];
  isError?: boolean;
  _meta?: unknown;
};

/** What the relay adds to the result of a mail draft's capability. */
export type RelayResult = ToolResult & {
  /** The inputs that were sent to the rail in place of the agent's. */
  filledBody?: Record<string, unknown>;
  attachFacts?: AttachFacts;
  sendFacts?: SendFacts;
};

export const textResult = (text: string): ToolResult => ({ content: [{ type: "text", text }] });

/** Tells the agent why its call was not carried out. */
export const refusal = (sentence: string): ToolResult => ({
  ...textResult(sentence),
  isError: true,
});

/** Which entry of its catalogue the cloud found for the connection, judged by its address. */
export function catalogueIdOf(meta: unknown): string | undefined {
  const id = fieldsOf(meta)["brivane/catalogue"];
  return typeof id === "string" ? id : undefined;
}

const textPartsOf = ({ content }: ToolResult): string[] =>
  content.flatMap(({ type, text }) => (type === "text" && text !== undefined ? text : []));

/** What the agent reads of a result. A part may also be a file, of which only a text can be handed on. */
export function readableText({ content }: ToolResult): string {
  const parts = content.map((part) => {
    const { text, uri, mimeType } = fieldsOf("resource" in part ? part.resource : part);
    if (typeof text === "string") return text;
    const known = [uri, mimeType].filter((value) => typeof value === "string").join(", ");
    return `[${part.type}, not shown here${known && `: ${known}`}]`;
  });
  return parts.join("\n");
}

/** What the connection's tool wrote: the texts without the part that the cloud puts first. */
export function toolTextOf(result: ToolResult): string {
  const texts = textPartsOf(result);
  const { provenance, notice } = fieldsOf(jsonIn(texts[0]));
  const hasProvenance = isRecord(provenance) && typeof notice === "string";
  return texts.slice(hasProvenance ? 1 : 0).join("\n");
}

/** The rail's request for the member's approval; undefined for any other result. */
export function approvalQuestionOf(result: ToolResult) {
  if (result.isError !== true) return undefined;
  const { error, connection, locked } = fieldsOf(jsonIn(textPartsOf(result)[0]));
  if (error !== "needs_approval") return undefined;
  return {
    connection: typeof connection === "string" ? connection : undefined,
    /** Whether the capability delivers something to other people. */
    isLocked: locked === true,
  };
}
