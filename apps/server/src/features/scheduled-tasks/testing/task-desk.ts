// The service on a clock that the test sets, in front of an engine that the test plays.

import { mkdir } from "node:fs/promises";
import { join } from "node:path";
import type { TestContext } from "node:test";
import { CHAT_FOLDER_NAME } from "@ombrelay/types/chat-folder";
import type {
  ListedTask,
  ScheduledRunNotice,
  ScheduledTaskHooks,
} from "@ombrelay/types/scheduled-tasks";
import type { WorkspaceInfo } from "../../../core/config/workspace-info.ts";
import { createWorkspaceOpencodeClient } from "../../../core/engine-client/client.ts";
import { temporaryServer } from "../../../core/state/testing/temporary-server.ts";
import { createWorkspaceResolver } from "../../../core/workspaces/resolve.ts";
import { createPermissionAnswers } from "../../../engine/proxy/permission-answers.ts";
import { until } from "../../../testing/until.ts";
import type { ScheduledTaskNeeds } from "../needs.ts";
import type { NewTask } from "../operations.ts";
import { createScheduledTasks } from "../service.ts";

export const MINUTE = 60_000;
/**
 * Takes a time of day, such as "08:00", on one fixed day in UTC. DAILY is in UTC too, so a daily
 * task made at the desk's first time, 07:00, is due an hour later.
 */
export const at = (time: string) => Date.parse(`2026-10-05T${time}Z`);
export const DAILY = { kind: "daily", time: "08:00", timezone: "UTC" } as const;

/**
 * Answers requests from a table and logs them, in place of a network. The flags and `answers` are
 * read at each request, so a test can change them while a service runs.
 */
function createPlayedEngine() {
  const streams = new Set<ReadableStreamDefaultController<Uint8Array>>();
  const asked: { route: string; body: Record<string, unknown> }[] = [];
  let chats = 0;
  const emit = (type: string, properties: object = {}) => {
    // The blank line ends a server-sent event. Only the streams open at this moment get it, and
    // nothing is kept for one that opens later.
    const event = Buffer.from(`data: ${JSON.stringify({ type, properties })}\n\n`);
    for (const stream of streams) stream.enqueue(event);
  };
  /** By "METHOD /path": a value, or a function that returns a value or a Response. Others are 404. */
  const answers: Record<string, unknown> = {
    "GET /global/health": { version: "1" },
    "POST /session": () => ({ id: `chat${++chats}` }),
  };

  function openStream(signal?: AbortSignal | null) {
    return new ReadableStream<Uint8Array>({
      start(stream) {
        streams.add(stream);
        // The stream leaves the set before it fails, because enqueueing on a failed stream throws,
        // which would break the next `emit`.
        signal?.addEventListener(
          "abort",
          () => streams.delete(stream) && stream.error(signal.reason),
        );
        if (!engine.isSilent) emit("server.ready");
      },
    });
  }

  async function fetch(address: string | URL, { method, body, signal }: RequestInit = {}) {
    const route = `${method} ${new URL(address).pathname}`;
    // A refused request throws before it is logged, so `asked` doesn't show it.
    if (engine.isDown) throw new Error("connection refused");
    asked.push({ route, body: JSON.parse(String(body ?? "{}")) });
    if (route === "GET /event") return new Response(openStream(signal));
    // A POST without an entry succeeds with `true`, while other methods get a 404. A function runs
    // anew for each request, which is how chats become chat1, chat2 and so on. If it returns
    // undefined, even a POST is a 404.
    const given = answers[route] ?? (method === "POST" ? true : undefined);
    const answer = typeof given === "function" ? await given() : given;
    if (answer instanceof Response) return answer;
    return answer === undefined ? Response.json({}, { status: 404 }) : Response.json(answer);
  }

  const engine = {
    isDown: false,
    isSilent: false,
    answers,
    asked,
    streams,
    emit,
    fetch,
    bodyOf: (route: string) => asked.findLast((one) => one.route === route)?.body,
    /** Ends every stream: in good order, or with the error of a broken connection. */
    endStreams(error?: Error) {
      for (const stream of streams) error ? stream.error(error) : stream.close();
      streams.clear();
    },
  };
  return engine;
}

export type TaskDesk = Awaited<ReturnType<typeof openTaskDesk>>;

export async function openTaskDesk(
  t: TestContext,
  hooks: ScheduledTaskHooks = {},
  more: Partial<ScheduledTaskNeeds> = {},
) {
  const stops: (() => Promise<void>)[] = [];
  // Also stops the services that `relaunch` left running, since each launch adds its own stop.
  t.after(() => Promise.all(stops.map((stop) => stop())));
  const warn = t.mock.method(console, "warn", () => {});
  const { folder, config } = await temporaryServer(t, { opencodeBaseUrl: "http://127.0.0.1:1" });
  config.authorizedRoots = [folder];
  config.workspaces = [];
  for (const [id, name] of [
    ["site", "Site"],
    ["chats", CHAT_FOLDER_NAME],
  ] as const) {
    await mkdir(join(folder, name));
    config.workspaces.push({
      id,
      name,
      path: join(folder, name),
      workspaceType: "local",
    } as WorkspaceInfo);
  }
  const engine = createPlayedEngine();
  const notices: ScheduledRunNotice[] = [];

  function launch() {
    // `more` is spread last, so hooks given there replace the merged ones, including the one that
    // fills `notices`.
    const service = createScheduledTasks({
      config,
      // Read at each call, so setting `desk.now` moves the time for running services too. `desk`
      // has no value during the first launch, so asking the time while the service is being
      // constructed would throw.
      clock: () => desk.now,
      permissions: createPermissionAnswers(async () => false),
      home: folder,
      resolveWorkspace: createWorkspaceResolver(),
      createWorkspaceOpencodeClient: (...args) => createWorkspaceOpencodeClient(...args, engine),
      envKeys: async () => [],
      hooks: { notify: (notice) => notices.push(notice), ...hooks },
      ...more,
    });
    stops.push(service.stop);
    return service;
  }

  const desk = {
    now: at("07:00"),
    service: launch(),
    folder,
    config,
    engine,
    notices,
    warnings: () => warn.mock.calls.map((call) => call.arguments.join(" ")),
    /** A new service on the same data. The old one isn't stopped, as after a crash. */
    relaunch() {
      // Replaced before it starts, so that the desk's other methods, which read `desk.service` at
      // each call, use the new service from here on.
      desk.service = launch();
      return desk.service.start();
    },
    async create(given: Partial<NewTask> = {}) {
      const model = { providerID: "brivane", modelID: "m" };
      const task = { name: "Report", prompt: "Write it", folder: "site", model, ...given };
      const created = await desk.service.use((tasks) => tasks.create(task));
      // The new task has been looked at when this returns, so one that is already due needs no
      // further wake.
      await desk.service.wake();
      return created;
    },
    runNow: (id: string) => desk.service.use((tasks) => tasks.runNow(id)),
    async list(): Promise<ListedTask[]> {
      // The pieces are joined as bytes before decoding, so a character split between two of them
      // stays whole.
      const pieces = await desk.service.use((tasks) => tasks.listAsJson());
      return JSON.parse(Buffer.concat(pieces).toString()).items;
    },
    task: async (id: string) => (await desk.list()).find((task) => task.id === id)!,
    lookAt(now: number) {
      // Moving this clock doesn't count as sleep: the service measures that on its own steady
      // clock. A run started by this look may still be going when it resolves, so wait for it with
      // `ended`.
      desk.now = now;
      return desk.service.wake();
    },
    /** The task's newest run, once it has ended. */
    ended: (taskId: string) =>
      until(async () => {
        const [run] = (await desk.task(taskId)).runs;
        return run?.endedAt ? run : undefined;
      }),
  };
  return desk;
}
