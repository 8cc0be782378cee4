/** Terminals that a client opens, follows over WebSockets and ends. */
import { randomUUID } from "node:crypto";
import { spawn } from "@lydell/node-pty";
import type { RawData, WebSocket } from "ws";
import { signalGroup } from "../tools/process-group.ts";
import { shellFor } from "../tools/shells.ts";
import { createScreen } from "./screen.ts";

type PtyInfo = {
  id: string;
  title: string;
  command: string;
  args: string[];
  cwd: string;
  pid: number;
  status: "running";
};
type Asked = {
  /** Without one the shell is opened. */
  command?: string;
  args?: string[];
  cwd?: string;
  title?: string;
  /** Laid over the engine's own environment. */
  env?: Record<string, string>;
};
type Changes = { title?: string; size?: { rows: number; cols: number } };
type Needs = {
  environment: NodeJS.ProcessEnv;
  directory?: string;
};

/** How long a program may take to leave once its terminal is gone. */
const END_GRACE_MS = 500;

export function createPtySessions({ environment, directory = process.cwd() }: Needs) {
  const sessions = new Map<string, ReturnType<typeof open>>();

  function open({ command, args, cwd, title, env }: Required<Asked>) {
    const id = `pty_${randomUUID()}`;
    const terminal = spawn(command, args, { name: "xterm-256color", cwd, env });
    const { pid } = terminal;
    const screen = createScreen();
    const ended = Promise.withResolvers<void>();
    terminal.onData(screen.add);
    terminal.onExit(() => {
      // Nobody can connect to a terminal that has exited, so nothing of it is kept.
      sessions.delete(id);
      screen.close();
      ended.resolve();
    });
    const info: PtyInfo = { id, title, command, args, cwd, pid, status: "running" };
    return { info, terminal, screen, ended: ended.promise };
  }

  async function end({ terminal, ended }: ReturnType<typeof open>) {
    terminal.kill();
    const insist = setTimeout(() => signalGroup(terminal.pid, "SIGKILL"), END_GRACE_MS);
    await ended;
    clearTimeout(insist);
  }

  return {
    create(asked: Asked): PtyInfo {
      const cwd = asked.cwd || directory;
      const command = asked.command || shellFor(environment)[0];
      const env = { ...environment, ...asked.env } as Record<string, string>;
      const { args = [], title = command } = asked;
      const session = open({ command, args, cwd, title, env });
      sessions.set(session.info.id, session);
      return session.info;
    },

    list: (): PtyInfo[] => [...sessions.values()].map(({ info }) => info),

    get: (id: string): PtyInfo | undefined => sessions.get(id)?.info,

    update(id: string, { title, size }: Changes): PtyInfo | undefined {
      const session = sessions.get(id);
      if (!session) return undefined;
      if (title !== undefined) session.info.title = title;
      if (size) session.terminal.resize(size.cols, size.rows);
      return session.info;
    },

    /** Ends a terminal and its program; returns whether there was one. */
    async remove(id: string): Promise<boolean> {
      const session = sessions.get(id);
      if (session) await end(session);
      return session !== undefined;
    },

    /**
     * Lets a client follow a terminal and type into it. It first gets what came before, from `cursor`
     * on: how many characters it has seen already.
     */
    connect(id: string, socket: WebSocket, cursor = 0): boolean {
      const session = sessions.get(id);
      if (!session) return false;
      session.screen.follow(socket, cursor);
      socket.on("message", (data: RawData) => session.terminal.write(data.toString()));
      return true;
    },

    async dispose() {
      await Promise.all([...sessions.values()].map(end));
    },
  };
}
