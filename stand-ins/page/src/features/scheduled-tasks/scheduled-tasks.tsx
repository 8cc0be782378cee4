// The member's scheduled tasks: their screen, the sidebar's mark, and the notifications' links.
import type { ListedTask } from "@ombrelay/types/scheduled-tasks";
import CalendarClock from "lucide-react/icons/calendar-clock";
import Plus from "lucide-react/icons/plus";
import { useEffect } from "react";
import type { App } from "../../app/app.ts";
import { useApp } from "../../app/context.ts";
import type { ComposerProps, Feature } from "../../app/feature.ts";
import { useLoad, useRepeat } from "../../app/hooks.ts";
import { useStore } from "../../app/store.ts";
import { titleOf } from "../../chats/chat-lists.ts";
import { Screen } from "../../frame/screen.tsx";
import { Button, NavItem } from "../../ui/button.tsx";
import { Loaded } from "../../ui/errors.tsx";
import { Badge, Empty, Rows } from "../../ui/layout.tsx";
import { editTask } from "./task-form.tsx";
import { RunRow, type Send, TaskSection } from "./task-section.tsx";

const SCREEN = "scheduled-tasks";

export const scheduledTasks: Feature = {
  screens: [{ name: SCREEN, View: TasksScreen }],
  sidebarEntries: [TasksEntry],
  composerRows: [RunRequest],
  duties: [useWaitingChatNotices],
  links: [openRunLink],
  actions: [
    {
      id: "scheduled-tasks",
      title: "Scheduled tasks",
      icon: CalendarClock,
      run: (app) => app.navigate(`/${SCREEN}`),
    },
  ],
};

const readTasks = ({ server }: App) =>
  server.ask<{ items: ListedTask[]; attention: boolean }>("GET /scheduled-tasks");

const showTask = (app: App, task: string) =>
  app.navigate(`/${SCREEN}?${new URLSearchParams({ task })}`);

/** The server pushes nothing about tasks, so they are read again and again. */
function useTasks(everyMs: number, key?: unknown) {
  const app = useApp();
  const load = useLoad(() => readTasks(app), key);
  useRepeat(load.reload, everyMs);
  return load;
}

function TasksEntry() {
  const { route, navigate } = useApp();
  const isShown = useStore(route).screen === SCREEN;
  const { value } = useTasks(15_000, isShown);
  return (
    <NavItem
      icon={CalendarClock}
      current={isShown}
      trailing={value?.attention && !isShown && <Badge tone="warning">Needs you</Badge>}
      onClick={() => navigate(`/${SCREEN}`)}
    >
      Scheduled tasks
    </NavItem>
  );
}

function TasksScreen() {
  const app = useApp();
  const linked = useStore(app.route).query.get("task");
  const load = useTasks(2000);
  const add = (
    <Button icon={Plus} onClick={() => editTask(app).then(load.reload)}>
      New task
    </Button>
  );
  return (
    <Screen title="Scheduled tasks" actions={add}>
      <Loaded load={load}>
        {({ items }) =>
          items.length === 0 ? (
            <Empty icon={CalendarClock}>Save a prompt and a time, and find the work done.</Empty>
          ) : (
            items
              .toSorted((a, b) => Number(b.id === linked) - Number(a.id === linked))
              .map((task) => <TaskSection key={task.id} task={task} reload={load.reload} />)
          )
        }
      </Loaded>
    </Screen>
  );
}

/** In a run's chat, where its notification leads: the permission that it needs, with the buttons. */
function RunRequest({ place: { chatId } }: ComposerProps) {
  const app = useApp();
  // A run's chat is in no list.
  const { value } = useLoad(
    async () => (chatId && !app.chats.find(chatId) ? readTasks(app) : undefined),
    chatId,
  );
  const run = value?.items.map(({ runs }) => runs[0]).find((one) => one?.sessionId === chatId);
  if (!run?.needed) return null;
  // The task's screen shows what comes of the answer.
  const send: Send = (route, body) =>
    app.server.ask(route, body).then(() => showTask(app, run.taskId));
  return (
    <div className="grow">
      <Rows>
        <RunRow run={run} isNewest send={send} />
      </Rows>
    </div>
  );
}

/** Opens the run's chat, or its task when it made none. */
function openRunLink({ host, searchParams }: URL, app: App) {
  if (host !== "scheduled-run") return false;
  const [projectId, chatId] = [searchParams.get("workspace"), searchParams.get("session")];
  const task = searchParams.get("task") ?? "";
  if (!projectId || !chatId) {
    showTask(app, task);
    return true;
  }
  app.openChat({ projectId, chatId });
  readTasks(app)
    .then(({ items }) => {
      const run = items.flatMap(({ runs }) => runs).find(({ sessionId }) => sessionId === chatId);
      // A run that needs a permission keeps its mark until the member has seen the button for it.
      return run && !run.needed && app.server.ask(`POST /scheduled-task-runs/${run.id}/seen`);
    })
    .catch(app.notices.fail);
  return true;
}

/** Has the shell notify the member of a chat that begins to wait while no window is in front. */
function useWaitingChatNotices() {
  const { bridge, chats, notices } = useApp();
  useEffect(() => {
    let known = new Set(chats.waiting.get().map(({ chatId }) => chatId));
    async function notify(sessionId: string) {
      const [workspaceId] =
        Object.entries(chats.byProject.get()).find(([, list]) =>
          list.some(({ id }) => id === sessionId),
        ) ?? [];
      // A run's chat is in no list. The server answers its requests.
      if (!workspaceId || (await bridge.invokeDesktop("__windowFocused"))) return;
      const words = {
        title: titleOf(chats.find(sessionId)),
        body: "This chat is waiting for you.",
      };
      await bridge.invokeDesktop("__notifyChatWaiting", { ...words, workspaceId, sessionId });
    }
    return chats.waiting.subscribe(() => {
      const waiting = new Set(chats.waiting.get().map(({ chatId }) => chatId));
      for (const chatId of waiting) if (!known.has(chatId)) notify(chatId).catch(notices.fail);
      known = waiting;
    });
  }, [bridge, chats, notices]);
}
