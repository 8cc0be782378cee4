// Validates the engine's chats before they leave the server. Only the fields that the app relies on
// are checked; others pass through, so that a newer engine may add some. Uses zod/mini, since
// the window's first list of chats waits for this module to load.
import * as z from "zod/mini";
import en from "zod/v4/locales/en.js";
import { ApiError } from "../http/errors.ts";
import { ABOUT_GARBAGE } from "./advice.ts";

const times = z.object({
  created: z.optional(z.number()),
  updated: z.optional(z.number()),
  completed: z.optional(z.number()),
  archived: z.optional(z.number()),
});

const session = z.object({
  id: z.string(),
  title: z.nullish(z.string()),
  slug: z.nullish(z.string()),
  parentID: z.nullish(z.string()),
  directory: z.nullish(z.string()),
  time: z.optional(times),
  summary: z.optional(
    z.object({
      additions: z.optional(z.number()),
      deletions: z.optional(z.number()),
      files: z.optional(z.number()),
    }),
  ),
});

const message = z.object({
  info: z.object({
    id: z.string(),
    sessionID: z.string(),
    role: z.string(),
    parentID: z.nullish(z.string()),
    time: z.optional(times),
  }),
  parts: z.array(z.object({ id: z.string(), messageID: z.string(), sessionID: z.string() })),
});

const todo = z.object({ content: z.string(), status: z.string(), priority: z.string() });

/** Unlike the other schemas, this one drops the fields that it doesn't name. */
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
export type SessionTodo = z.infer<typeof todo>;
export type SessionStatus = z.infer<typeof sessionStatusSchema>;
export type SessionSnapshot = { session: Session; todos: SessionTodo[]; status: SessionStatus };

/** One bad element fails the whole response: nothing is repaired or left out. */
function parsed<Shape extends z.ZodMiniType>(shape: Shape, label: string, value: unknown) {
  const result = shape.safeParse(value, { error: en().localeError });
  if (result.success) return result.data;
  const issues = result.error.issues.map(({ path, message }) => ({ path, message }));
  throw new ApiError(502, "opencode_invalid_response", `OpenCode returned invalid ${label}`, {
    issues,
    ...ABOUT_GARBAGE,
  });
}

/** Returns the original value, whereas `parsed` returns a copy with only the schema's fields. */
const checked =
  <Shape extends z.ZodMiniType>(shape: Shape, label: string) =>
  (value: unknown): z.infer<Shape> => {
    parsed(shape, label, value);
    return value as z.infer<Shape>;
  };

// Compiled, since a workspace may have thousands of chats.
export const buildSessionList = checked(z.compile(z.array(session)), "session list");
export const buildSession = checked(session, "session");
export const buildSessionMessages = checked(z.array(message), "session messages");
export const buildSessionTodos = checked(z.array(todo), "session todos");
export const buildSessionStatuses = (value: unknown) =>
  parsed(sessionStatuses, "session statuses", value);

/** Without the chat's messages, which may be large. */
export function buildSessionSnapshot(
  answers: Record<"session" | "todos" | "statuses", unknown>,
): SessionSnapshot {
  const chat = buildSession(answers.session);
  const todos = buildSessionTodos(answers.todos);
  const statuses = new Map(Object.entries(buildSessionStatuses(answers.statuses)));
  // The engine lists a status only for busy chats.
  return { session: chat, todos, status: statuses.get(chat.id) ?? { type: "idle" } };
}
