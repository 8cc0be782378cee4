/*
 * Stores the session's list of work, tells listeners about it and answers the same list to the
 * model as JSON. Nothing is merged with the former list, so an item left out of a call is gone.
 */
import { z } from "zod";
import type { Events } from "../events.ts";
import type { SessionStore } from "../store/sessions.ts";
import { defineTool } from "../tools/define.ts";

type Needs = { sessions: SessionStore; events: Events };

const input = z.object({
  todos: z.array(
    z.object({
      content: z.string().min(1),
      status: z.enum(["pending", "in_progress", "completed", "cancelled"]),
      priority: z.enum(["high", "medium", "low"]).default("medium"),
    }),
  ),
});

export const createTodoTool = ({ sessions, events }: Needs) =>
  defineTool({
    name: "todowrite",
    description:
      "Keeps the list of what is to be done in this session. Each call replaces the list.",
    input,
    async run({ todos }, context) {
      await context.ask({ permission: "todowrite", patterns: ["*"], always: ["*"] });
      const { sessionID, directory } = context;
      // Stored before it is published, so a listener that reads the store on this event finds the
      // new list.
      sessions.setTodos(sessionID, todos);
      events.publish(directory, "todo.updated", { sessionID, todos });
      // One pending, one in progress and one completed item give "2 to do".
      const open = todos.filter(({ status }) => status === "pending" || status === "in_progress");
      return { title: `${open.length} to do`, output: JSON.stringify(todos), metadata: { todos } };
    },
  });
