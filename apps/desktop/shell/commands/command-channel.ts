import type { CommandChannel } from "@ombrelay/types/desktop/channels";
import type { Handlers, RequestEvent } from "../bridge/handlers.ts";
import { toPageError } from "./funnel.ts";

type CommandTable<Event> = Record<string, (event: Event, ...args: unknown[]) => unknown>;

/** The one channel behind `invokeDesktop`: it looks a command up in the table and runs it. */
export function createCommandChannel<Event = RequestEvent>(
  table: CommandTable<Event>,
): Handlers<CommandChannel, Event> {
  // A map, so that names like "constructor" are not found on the object's prototype.
  const handlers = new Map<unknown, CommandTable<Event>[string]>(Object.entries(table));
  return {
    async "ombrelay:desktop"(event, command, ...args) {
      const handler = handlers.get(command);
      if (!handler) {
        throw new Error(`Electron desktop bridge method is not implemented yet: ${command}`);
      }
      try {
        return await handler(event, ...args);
      } catch (failure) {
        throw toPageError(failure);
      }
    },
  };
}
