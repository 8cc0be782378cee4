// The viewer's connection to the app. It connects again by itself, as after a relaunch.
import type { FromViewer, ToViewer } from "../remote/messages.ts";

type Listeners = {
  onOpen(): void;
  onClose(): void;
  onMessage(message: ToViewer): void;
  onPicture(pageId: number, picture: Blob): void;
};
export type Send = (message: FromViewer) => void;

const RETRY_MS = 1000;

export function connect(listeners: Listeners): Send {
  let socket: WebSocket;
  function open() {
    socket = new WebSocket("socket");
    socket.binaryType = "arraybuffer";
    socket.onopen = listeners.onOpen;
    socket.onmessage = ({ data }: MessageEvent<string | ArrayBuffer>) => {
      // Text is a JSON message. Binary data is a picture after four bytes of page number, highest
      // byte first: 00 00 00 07 and then the image is for page 7.
      if (typeof data === "string") listeners.onMessage(JSON.parse(data));
      else
        listeners.onPicture(new DataView(data).getUint32(0), new Blob([new Uint8Array(data, 4)]));
    };
    socket.onclose = () => {
      listeners.onClose();
      // A failed attempt also ends in a close event, so this tries again, and calls onClose again,
      // until the app answers.
      setTimeout(open, RETRY_MS);
    };
  }
  open();
  return (message) => {
    // A message sent while the socket isn't open is dropped, not queued. `socket` is read at each
    // call, so the same function serves later connections.
    if (socket.readyState === WebSocket.OPEN) socket.send(JSON.stringify(message));
  };
}

export async function request<Result>(route: string, path: string, init?: RequestInit) {
  const response = await fetch(`${route}?${new URLSearchParams({ path })}`, init);
  if (!response.ok) throw new Error(await response.text());
  return (await response.json()) as Result;
}

/** Calls the same control that tests use. */
export async function control(name: "answer" | "clickMenu" | "actOnWindow", ...args: unknown[]) {
  const body = JSON.stringify({ name, args });
  const { error } = await request<{ error?: string }>("control", "", { method: "POST", body });
  // The control can refuse with a successful status and an error in the body, which `request` lets
  // through.
  if (error) throw new Error(error);
}
