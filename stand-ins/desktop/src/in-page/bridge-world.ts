// What a bridge script gets from `require("electron")`.
// This runs inside pages as source text, so it may use nothing from outside itself.
import type { ContextBridge, IpcRenderer, IpcRendererEvent, WebUtils } from "electron";
import type { createCodec } from "../bridge/codec.ts";
import type { BridgeSetup, FromPage, Outcome, ToPage } from "../bridge/messages.ts";
import type { createPeer } from "./peer.ts";

/**
 * Handed in as arguments, because the function runs as source text and can't reach its imports.
 */
type Tools = {
  post(piece: string): void;
  createPeer: typeof createPeer;
  createCodec: typeof createCodec;
};
type Listener = Parameters<IpcRenderer["on"]>[1];

/**
 * Builds the script's `electron`, makes the receiving function reachable from outside, and only
 * then runs the script. Messages leave through `tools.post` and come back through
 * `receiveFromMainProcess`.
 */
export function runBridgeScript(
  setup: BridgeSetup,
  tools: Tools,
  script: (...args: unknown[]) => void,
) {
  const peer = tools.createPeer(setup.secret, "bridge");
  const codec = tools.createCodec({
    from: (bytes) => bytes.toBase64(),
    to: (text) => Uint8Array.fromBase64(text),
  });
  // Calls that have no reply yet, by message id.
  const waiting = new Map<number, (outcome: Outcome) => void>();
  const pieces: string[] = [];
  let listeners: { channel: string; listener: Listener; once: boolean }[] = [];
  let lastId = 0;

  // Cuts the encoded message into pieces marked "+" for more to come or "." for the last. With a
  // piece length of 4, "abcdefghij" goes out as "+abcd", "+efgh" and ".ij", and a text of exactly
  // 4 characters as a single "." piece.
  function post(message: FromPage) {
    const text = codec.encode(message);
    for (let start = 0; start < text.length; start += setup.pieceLength) {
      const end = start + setup.pieceLength;
      tools.post((end < text.length ? "+" : ".") + text.slice(start, end));
    }
  }

  function receiveFromMainProcess(piece: string, isLast: boolean) {
    pieces.push(piece);
    if (!isLast) return;
    // `splice(0)` hands over the collected pieces and empties the buffer in one step, so the next
    // message starts clean.
    const message = codec.decode(pieces.splice(0).join("")) as ToPage;
    if (message.kind === "reply") {
      waiting.get(message.id)?.(message);
      waiting.delete(message.id);
      return;
    }
    // The listeners are picked before any of them runs, so one that adds or removes listeners
    // doesn't change this round.
    const called = listeners.filter(({ channel }) => channel === message.channel);
    // One-time listeners leave the list before they are called; a message that arrives during the
    // call can't reach them again.
    listeners = listeners.filter((entry) => !(entry.once && called.includes(entry)));
    for (const { listener } of called) {
      try {
        listener({ sender: ipcRenderer } as IpcRendererEvent, ...message.args);
      } catch (error) {
        // A listener that throws is reported, and the ones after it still run.
        reportError(error);
      }
    }
  }

  // Blocks the script until the reply is in. The entry in `waiting` must exist before the message
  // is posted, because `receiveFromMainProcess` fills `outcome` during the pause. If nothing
  // arrives by the time the page resumes, the initial error is thrown.
  function postAndWait(message: FromPage & { id: number }) {
    let outcome: Outcome = { error: "The main process didn't reply." };
    waiting.set(message.id, (given) => (outcome = given));
    post(message);
    // biome-ignore lint/suspicious/noDebugger: the main process replies while the page is paused here
    debugger;
    if (outcome.error) throw new Error(outcome.error);
    return outcome.value;
  }

  // Makes a missing member fail with a clear message where it is read, instead of giving
  // `undefined`.
  function strict<Api extends object>(name: string, members: Partial<Api>): Api {
    return new Proxy(members as Api, {
      get(target, key) {
        // Promises look for `then` and module loaders for `__esModule` and `default`, so these and
        // symbols must give `undefined` and not throw.
        const isProbe = typeof key === "symbol" || ["then", "__esModule", "default"].includes(key);
        if (key in target || isProbe) return Reflect.get(target, key);
        throw new Error(`The desktop stand-in lacks ${name}.${key}. Add it in stand-ins/desktop.`);
      },
    });
  }

  function listen(channel: string, listener: Listener, once = false) {
    listeners.push({ channel, listener, once });
    return ipcRenderer;
  }

  function removeListener(channel: string, listener: Listener) {
    // Removes one entry at most, the one added last. A listener registered twice stays registered
    // once, and an unknown one changes nothing.
    const last = listeners.findLast((it) => it.channel === channel && it.listener === listener);
    listeners = listeners.filter((entry) => entry !== last);
    return ipcRenderer;
  }

  const ipcRenderer: IpcRenderer = strict<IpcRenderer>("ipcRenderer", {
    send: (channel, ...args) => post({ kind: "send", channel, args }),
    sendSync: (channel, ...args) => postAndWait({ kind: "send-sync", id: ++lastId, channel, args }),
    invoke: (channel, ...args) =>
      new Promise((resolve, reject) => {
        // Nothing else runs between these two statements, so `lastId` is still the id of this call
        // and its reply finds the entry. If the message can't be encoded, the promise rejects and
        // no entry is left behind.
        post({ kind: "invoke", id: ++lastId, channel, args });
        waiting.set(lastId, ({ value, error }) =>
          error ? reject(new Error(error)) : resolve(value),
        );
      }),
    on: (channel, listener) => listen(channel, listener),
    once: (channel, listener) => listen(channel, listener, true),
    off: removeListener,
    removeListener,
  });

  const electron = strict("electron in a bridge script", {
    ipcRenderer,
    contextBridge: strict<ContextBridge>("contextBridge", { exposeInMainWorld: peer.expose }),
    webUtils: strict<WebUtils>("webUtils", {
      getPathForFile(file) {
        if (!(file instanceof File)) throw new TypeError("getPathForFile expects a File.");
        // The message carries only an id, so the File itself is put in a global of this world.
        // That has to happen before the pause in `postAndWait`.
        Object.assign(globalThis, { askedFile: file });
        return postAndWait({ kind: "path-of-file", id: ++lastId }) as string;
      },
    }),
  });

  function require(name: string) {
    if (name === "electron" || name === "electron/renderer") return electron;
    throw new Error(`A bridge script can require only "electron", not "${name}": bundle it.`);
  }

  // Must come before the script runs: a `sendSync` at its top level is answered through this
  // function while the script is paused.
  Object.assign(globalThis, { receiveFromMainProcess });
  try {
    const module = { exports: {} };
    // The type and the isolation flag come after the spread, so they win over values from the
    // setup.
    const process = { ...setup.process, type: "renderer", contextIsolated: true };
    script(require, module, module.exports, process, globalThis);
  } catch (error) {
    // A failing script is reported as a message and doesn't throw out of this function.
    post({ kind: "script-failed", message: (error as Error).stack ?? String(error) });
  }
}
