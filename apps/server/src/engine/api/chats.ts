// What the engine says of its chats, held to the fields the app relies on before it leaves the
// server. Fields not named here pass as they come, so that a newer engine may add some.
import { z } from "zod";
import { ApiError } from "../../http/errors.ts";
import { ABOUT_GARBAGE } from "./advice.ts";

const times = z.object({
  created: z.number().optional(),
  updated: z.number().optional(),
  completed: z.number().optional(),
  archived: z.number().optional(),
});

const session = z.object({
  id: z.string(),
  title: z.string().nullish(),
  slug: z.string().nullish(),
  parentID: z.string().nullish(),
  directory: z.string().nullish(),
  time: times.optional(),
  summary: z
    .object({
      additions: z.number().optional(),
      deletions: z.number().optional(),
      files: z.number().optional(),
    })
    .optional(),
});

const message = z.object({
  info: z.object({
    id: z.string(),
    sessionID: z.string(),
    role: z.string(),
    parentID: z.string().nullish(),
    time: times.optional(),
  }),
  parts: z.array(z.object({ id: z.string(), messageID: z.string(), sessionID: z.string() })),
});

const todo = z.object({ content: z.string(), status: z.string(), priority: z.string() });

/** Closed: only the fields named here are kept. */
export const sessionStatusSchema = z.discriminatedUnion("type", [
  z.object({ type: z.literal("idle") }),
  z.object({ type: z.literal("busy") }),
  z.object({
    type: z.literal("retry"),
    attempt: z.number(),
    message: z.string(),
    next: z.number(),
  }),
]);

const sessionStatuses = z.record(z.string(), sessionStatusSchema);

export type Session = z.infer<typeof session>;
export type SessionMessage = z.infer<typeof message>;
export type SessionTodo = z.infer<typeof todo>;
export type SessionStatus = z.infer<typeof sessionStatusSchema>;
export type SessionSnapshot = {
  session: Session;
  messages: SessionMessage[];
  todos: SessionTodo[];
  status: SessionStatus;
};

/** One bad element fails the whole answer: nothing is repaired or left out. */
function parsed<Shape extends z.ZodType>(shape: Shape, label: string, value: unknown) {
  const result = shape.safeParse(value);
  if (result.success) return result.data;
  const issues = result.error.issues.map(({ path, message }) => ({ path, message }));
  throw new ApiError(502, "opencode_invalid_response", `OpenCode returned invalid ${label}`, {
    issues,
    ...ABOUT_GARBAGE,
  });
}

/** Answers the value itself: `parsed` copies only the fields it names. */
const checked =
  <Shape extends z.ZodType>(shape: Shape, label: string) =>
  (value: unknown): z.infer<Shape> => {
    parsed(shape, label, value);
    return value as z.infer<Shape>;
  };

export const buildSessionList = checked(z.array(session), "session list");
export const buildSession = checked(session, "session");
export const buildSessionMessages = checked(z.array(message), "session messages");
export const buildSessionTodos = checked(z.array(todo), "session todos");
export const buildSessionStatuses = (value: unknown) =>
  parsed(sessionStatuses, "session statuses", value);

export function buildSessionSnapshot(
  answers: Record<"session" | "messages" | "todos" | "statuses", unknown>,
): SessionSnapshot {
  const chat = buildSession(answers.session);
  const messages = buildSessionMessages(answers.messages);
  const todos = buildSessionTodos(answers.todos);
  const statuses = new Map(Object.entries(buildSessionStatuses(answers.statuses)));
  // The engine lists only the chats that are at work.
  return { session: chat, messages, todos, status: statuses.get(chat.id) ?? { type: "idle" } };
}
