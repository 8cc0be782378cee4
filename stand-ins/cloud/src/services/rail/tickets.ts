/** A connection with one tool of each kind: it reads, changes and sends to others. */
import { type Capability, connectionResult, errorResult } from "./capability.ts";

/**
 * Keeps the tickets in one array that its capabilities share for as long as the returned list
 * lives, so what tickets.create adds is seen by tickets.list and tickets.notify.
 */
export function createTickets(): Capability[] {
  const tickets = [{ id: 1, title: "The printer on floor 2 is out of toner" }];
  const result = (value: unknown) => connectionResult("tickets", value);
  return [
    {
      name: "tickets.list",
      description: "Lists the help desk's tickets. No inputs.",
      effect: "reads",
      run: () => result({ tickets }),
    },
    {
      name: "tickets.create",
      description: "Opens a help desk ticket. Inputs: title.",
      effect: "changes",
      run({ title }) {
        if (typeof title !== "string") return errorResult("A ticket needs a title.");
        // Counts on tickets never being removed. One is there from the start, so the first created
        // gets id 2.
        const created = { id: tickets.length + 1, title };
        tickets.push(created);
        return result({ created });
      },
    },
    {
      name: "tickets.notify",
      description: "Sends a message to everyone who follows a ticket. Inputs: id, message.",
      effect: "sends",
      // Delivers nothing; it only confirms that the ticket exists. The id must be a number, as "1"
      // doesn't equal 1.
      run: ({ id }) =>
        tickets.some((ticket) => ticket.id === id)
          ? result({ notified: id })
          : errorResult("There is no such ticket."),
    },
  ];
}
