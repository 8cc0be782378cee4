/** What is kept of a chat, in the form the HTTP API returns it. */
import type { Rule } from "../permissions/rules.ts";

export type Session = {
  id: string;
  parentID?: string;
  directory: string;
  title: string;
  time: { created: number; updated: number; archived?: number };
  /** The chat's own rules, which come after its agent's. */
  permission?: Rule[];
  /** While a revert is in effect: the first reverted message. */
  revert?: { messageID: string; before: string; after: string };
};

export type ModelName = { providerID: string; modelID: string };

export type UserInfo = {
  id: string;
  sessionID: string;
  role: "user";
  time: { created: number };
  agent: string;
  model: ModelName;
  /** A system text that came with the message. */
  system?: string;
};

export type MessageError = { name: string; data: { message: string; [more: string]: unknown } };

export type AssistantInfo = {
  id: string;
  sessionID: string;
  role: "assistant";
  parentID: string;
  time: { created: number; completed?: number };
  agent: string;
  providerID: string;
  modelID: string;
  finish?: string;
  error?: MessageError;
  /** What the model call took; `window` is what the model can hold, where that is known. */
  tokens?: { input: number; output: number; reasoning: number; cached: number; window?: number };
  /** The message is a summary, which stands for everything before it. */
  summary?: boolean;
};

type ToolState = {
  status: "pending" | "running" | "completed" | "error";
  input: Record<string, unknown>;
  title?: string;
  output?: string;
  error?: string;
  metadata?: Record<string, unknown>;
  attachments?: { type: "file"; mime: string; url: string; filename?: string }[];
  time?: { start: number; end?: number };
};

export type PartContent =
  | { type: "text"; text: string; synthetic?: boolean; ignored?: boolean }
  | { type: "reasoning"; text: string }
  | { type: "file"; mime: string; url: string; filename?: string }
  | { type: "tool"; tool: string; callID: string; state: ToolState };

export type Part = PartContent & { id: string; messageID: string; sessionID: string };
export type ToolPart = Extract<Part, { type: "tool" }>;

export type MessageInfo = UserInfo | AssistantInfo;
export type Message = { info: MessageInfo; parts: Part[] };
export type Todo = { content: string; status: string; priority: string };
