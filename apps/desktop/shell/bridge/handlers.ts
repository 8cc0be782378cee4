// The types of the objects in which a feature offers its commands and channels.
import type { IpcMainInvokeEvent } from "electron";

/** Who asks: the page, and the frame inside it. */
export type RequestEvent = Pick<IpcMainInvokeEvent, "sender" | "senderFrame">;

/**
 * The handlers of a slice of the command map or the channel map. The arguments are `unknown`
 * whatever the slice says, because a page can send anything. Handlers that need less of the event
 * name a narrower `Event` (`unknown` for none), which keeps their tests small.
 */
export type Handlers<Slice, Event = RequestEvent> = {
  [Name in keyof Slice]: Slice[Name] extends (...args: never[]) => infer Result
    ? (event: Event, ...args: unknown[]) => Result | Promise<Result>
    : never;
};
