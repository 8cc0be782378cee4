// Starts the server's process and ends it.
import { fork } from "node:child_process";
import { once } from "node:events";
import { closeSync, openSync } from "node:fs";
import { delimiter, dirname, join } from "node:path";
import type { Environment } from "@ombrelay/foundation/process/environment-values";
import type { ServerSettings, StartNews } from "./server-process.ts";

type Needs = {
  /** Where the app keeps everything, and the server its log. */
  data: string;
  modelApi: string;
  settings: ServerSettings;
};

export function startLocalServer({ data, modelApi, settings }: Needs) {
  const logFile = join(data, "server.log");
  const log = openSync(logFile, "w");
  const child = fork(join(import.meta.dirname, "server-process.ts"), {
    env: {
      ...withoutOwnSettings(process.env),
      OMBRELAY_USERDATA: join(data, "app"),
      BRIVANE_UPSTREAM_BASE: modelApi,
      // The engine's command runs on the same Node.
      PATH: [dirname(process.execPath), process.env["PATH"]].join(delimiter),
      // No "git commit" of the agent's may reach the repository that the folder may lie in.
      GIT_CEILING_DIRECTORIES: data,
    },
    execArgv: [...process.execArgv, "--expose-gc"],
    stdio: ["ignore", log, log, "ipc"],
  });
  closeSync(log);
  const ended = once(child, "exit");
  child.send(settings);

  return {
    pid: child.pid,
    ended,
    /** Where it answers, once it and its engine are ready. */
    async ready() {
      const [news] = (await Promise.race([once(child, "message"), ended])) as [StartNews | number];
      if (news instanceof Object && "url" in news) return news;
      const why = news instanceof Object ? news.failure : "it ended at once";
      throw new Error(`The local server didn't start: ${why}\n${logFile} tells more.`);
    },
    /** Done when the process is gone, and its engine before it. */
    async stop() {
      if (child.connected) child.disconnect();
      await ended;
    },
    collectGarbage: () => void child.send("collect", () => {}),
    /** The engine notices, and ends too. */
    kill: () => child.kill("SIGKILL"),
  };
}

/** Neither the settings of this computer's own server and engine, nor the real model's key. */
const withoutOwnSettings = (env: Environment) =>
  Object.fromEntries(
    Object.entries(env).filter(([name]) => !/^(OMBRELAY|OPENCODE|STAND_IN_MODEL)_/i.test(name)),
  );
