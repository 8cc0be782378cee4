/** Speaks with a local server over its standard streams, and ends it with all that it started. */
import { once } from "node:events";
import { StdioClientTransport } from "@modelcontextprotocol/sdk/client/stdio.js";
import { ReadBuffer, serializeMessage } from "@modelcontextprotocol/sdk/shared/stdio.js";
import type { Transport } from "@modelcontextprotocol/sdk/shared/transport.js";
import { endGroup, endProcessTree, type Group, startGroup } from "../tools/process-group.ts";

const END_GRACE_MS = 500;
const LAST_WORDS = 2_000;

type Start = { command: string; args: string[]; env: Record<string, string>; cwd: string };

/** `lastWords` is the tail of the server's stderr, which usually says why it exited. */
type ProcessTransport = Transport & { lastWords(): string };

export function createProcessTransport(start: Start): ProcessTransport {
  if (process.platform === "win32") return createWindowsTransport(start);
  const messages = new ReadBuffer();
  let child: Group | undefined;
  let errors = "";

  const transport: ProcessTransport = {
    lastWords: () => errors.trim(),

    async start() {
      const { command, args, ...options } = start;
      child = startGroup([command, ...args], { ...options, input: "pipe" });
      child.stdout.on("data", read);
      child.stderr.setEncoding("utf8").on("data", (text: string) => {
        errors = (errors + text).slice(-LAST_WORDS);
      });
      child.stdin.on("error", (error) => transport.onerror?.(error));
      child.once("close", () => transport.onclose?.());
      await once(child, "spawn");
    },

    async send(message) {
      if (!child?.stdin.writable) throw new Error("The server has ended.");
      if (!child.stdin.write(serializeMessage(message))) await once(child.stdin, "drain");
    },

    async close() {
      const ended = child;
      child = undefined;
      if (ended) await endGroup(ended, END_GRACE_MS);
    },
  };

  function read(chunk: Buffer) {
    try {
      messages.append(chunk);
    } catch (error) {
      // The buffer overflowed without a complete message.
      transport.onerror?.(error as Error);
      void transport.close();
      return;
    }
    for (;;) {
      try {
        const message = messages.readMessage();
        if (message === null) return;
        transport.onmessage?.(message);
      } catch (error) {
        // A line that is no message, such as a greeting, is passed over.
        transport.onerror?.(error as Error);
      }
    }
  }

  return transport;
}

/** Windows starts `npx` and its like by a script, which the SDK knows how to call. */
function createWindowsTransport(start: Start): ProcessTransport {
  const transport = new StdioClientTransport({ ...start, stderr: "ignore" });
  const close = transport.close.bind(transport);
  return Object.assign(transport, {
    lastWords: () => "",
    async close() {
      if (transport.pid !== null) await endProcessTree(transport.pid);
      await close();
    },
  });
}
