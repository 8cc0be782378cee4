// What the page reads of the engine's chats and events. The engine calls a chat a session.

export type Chat = {
  id: string;
  title?: string | null;
  /** Set for the chat of a subagent. */
  parentID?: string | null;
  directory?: string | null;
  time?: { created?: number; updated?: number };
};

export type ChatStatus =
  { type: "idle" } | { type: "busy" } | { type: "retry"; attempt: number; message: string };

export type EngineError = { name: string; message?: string; data?: { message?: string } };

export type MessageInfo = {
  id: string;
  sessionID: string;
  role: "user" | "assistant";
  error?: EngineError;
};

export type ToolState = {
  status: "pending" | "running" | "completed" | "error";
  input: Record<string, unknown>;
  output?: string;
  error?: string;
  metadata?: Record<string, unknown>;
};

/** What a member's message is made of. A synthetic text reaches the model, but isn't shown. */
export type PromptPart =
  | { type: "text"; text: string; synthetic?: boolean }
  | { type: "file"; url: string; mime?: string; filename?: string };

export type Part = { id: string; messageID: string; sessionID: string } & (
  | PromptPart
  | { type: "reasoning"; text: string }
  | { type: "tool"; tool: string; callID: string; state: ToolState }
);
export type ToolPart = Extract<Part, { type: "tool" }>;
export type Message = { info: MessageInfo; parts: Part[] };

type Request = { id: string; sessionID: string; tool?: { messageID: string; callID: string } };

export type PermissionRequest = Request & {
  permission: string;
  patterns: string[];
  /** What the reply "always" would allow from now on. */
  always: string[];
  metadata?: Record<string, unknown>;
};
export type PermissionReply = "once" | "always" | "reject";

export type Question = {
  question: string;
  options?: { label: string; description?: string }[];
  multiple?: boolean;
};
export type QuestionRequest = Request & { questions: Question[] };

type Events = {
  /** The stream has opened. What happened before must be read anew. */
  "server.ready": object;
  "session.created": { info: Chat };
  "session.updated": { info: Chat };
  "session.deleted": { sessionID: string };
  "session.status": { sessionID: string; status: ChatStatus };
  "session.idle": { sessionID: string };
  "session.error": { sessionID?: string; error: EngineError };
  "message.updated": { sessionID: string; info: MessageInfo };
  "message.part.updated": { sessionID: string; part: Part };
  "permission.asked": PermissionRequest;
  "permission.replied": { id: string };
  "question.asked": QuestionRequest;
  "question.replied": { id: string };
};

export type EngineEvent = {
  [Type in keyof Events]: { type: Type; properties: Events[Type] };
}[keyof Events];
