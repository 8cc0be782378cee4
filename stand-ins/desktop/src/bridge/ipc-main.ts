/*
 * Takes the messages that pages send and brings them to the app's listeners and handlers. One-way
 * and synchronous messages are emitted on `ipcMain`, while invocations go to the single handler
 * kept for their channel. Calls that need an answer resolve with an outcome, a value or an error
 * text, even when app code throws. Once diversion is switched on, messages are recorded instead
 * and the app sees none of them.
 */
import type { IpcMain, IpcMainInvokeEvent, WebFrameMain } from "electron";
import { emitSafely, throwUncaught } from "../api/events.ts";
import { apiEmitter } from "../api/objects.ts";
import type { Page } from "../contents/page.ts";
import type { Outcome } from "./messages.ts";

type Handler = Parameters<IpcMain["handle"]>[1];
export type Sender = { page: Page; frame: WebFrameMain | null };
export type Ipc = ReturnType<typeof createIpc>;
/** A page's message that was kept from the app, and whether the app has a receiver for it. */
export type DivertedMessage = { channel: string; args: unknown[]; hasReceiver: boolean };

export function createIpc() {
  const handlers = new Map<string, Handler>();
  // Undefined means that messages reach the app. An array, even an empty one, means that they are
  // diverted.
  let diverted: DivertedMessage[] | undefined;

  const ipcMain = apiEmitter<IpcMain>("ipcMain", {
    handle(channel, handler) {
      if (handlers.has(channel)) {
        throw new Error(`Attempted to register a second handler for '${channel}'`);
      }
      handlers.set(channel, handler);
    },
    removeHandler: (channel) => void handlers.delete(channel),
  });

  const eventOf = ({ page, frame }: Sender) => ({
    type: "frame" as const,
    sender: page.contents,
    senderFrame: frame,
    // A reply goes to the page's contents, whichever frame sent the message.
    reply: (channel: string, ...args: unknown[]) => page.contents.send(channel, ...args),
  });

  /** Returns whether the message was kept from the app. */
  function divert(channel: string, args: unknown[], hasReceiver: boolean) {
    diverted?.push({ channel, args, hasReceiver });
    return diverted !== undefined;
  }
  const hasListener = (channel: string) => ipcMain.listenerCount(channel) > 0;

  return {
    ipcMain,
    divertMessages() {
      diverted ??= [];
    },
    // `splice(0)` empties the array in place, so diversion stays on and a second call returns only
    // what came since.
    takeDivertedMessages: () => diverted?.splice(0) ?? [],

    send(sender: Sender, channel: string, args: unknown[]) {
      if (divert(channel, args, hasListener(channel))) return;
      emitSafely(ipcMain, channel, eventOf(sender), ...args);
    },

    async invoke(sender: Sender, channel: string, args: unknown[]): Promise<Outcome> {
      // The null answer lets the page's call settle although no handler ran.
      if (divert(channel, args, handlers.has(channel))) return { value: null };
      try {
        const handler = handlers.get(channel);
        if (!handler) throw new Error(`No handler registered for '${channel}'`);
        // The `await` must stay inside the `try`, so that a handler's rejected promise also
        // becomes an error outcome.
        return { value: await handler(eventOf(sender) as unknown as IpcMainInvokeEvent, ...args) };
      } catch (error) {
        console.error(`Error occurred in handler for '${channel}':`, error);
        // Only text goes back: a handler on 'save' that throws `new Error("boom")` gives "Error
        // invoking remote method 'save': Error: boom".
        return { error: `Error invoking remote method '${channel}': ${error}` };
      }
    },

    /** Settles when a listener sets `event.returnValue`. */
    sendSync: (sender: Sender, channel: string, args: unknown[]) =>
      new Promise<Outcome>((resolve) => {
        if (divert(channel, args, hasListener(channel))) return resolve({ value: null });
        // The setter resolves the promise, so a listener may answer later, after an await. The
        // first value set counts; later ones change nothing.
        const event = Object.defineProperty(eventOf(sender), "returnValue", {
          set: (value) => resolve({ value }),
        });
        const unanswered = { error: `No reply was sent on '${channel}'.` };
        try {
          // `emit` returns false when the channel has no listener, and then nobody could ever
          // answer.
          if (!ipcMain.emit(channel, event, ...args)) resolve(unanswered);
        } catch (error) {
          // Answer before rethrowing, because the page stays paused until a reply comes. If the
          // listener had already set a value, this does nothing.
          resolve(unanswered);
          throwUncaught(error);
        }
      }),
  };
}
