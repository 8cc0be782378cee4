/*
 * Adds chatting to the app: its screens, the sidebar's button, and the actions for a new chat and
 * a new window. Start draws nothing and opens a chat in the usual project. ChatScreen reads the
 * current place: with a project and a chat it shows the Conversation, otherwise the Welcome, and
 * the Composer stands below either. A project that can't be used replaces all of this with an
 * explanation.
 */
import "./chat.css";
import AppWindow from "lucide-react/icons/app-window";
import SquarePen from "lucide-react/icons/square-pen";
import { useEffect } from "react";
import { useApp } from "../../app/context.ts";
import type { Feature } from "../../app/feature.ts";
import { useLoad } from "../../app/hooks.ts";
import { useStore } from "../../app/store.ts";
import { titleOf } from "../../chats/chat-lists.ts";
import { whyNoChats } from "../../chats/projects.ts";
import type { Chat } from "../../clients/engine-types.ts";
import { Screen } from "../../frame/screen.tsx";
import { Button, NavItem } from "../../ui/button.tsx";
import { Empty } from "../../ui/layout.tsx";
import { Composer } from "./composer.tsx";
import { Conversation } from "./conversation.tsx";
import { SUGGESTIONS, Welcome } from "./welcome.tsx";

export const chat: Feature = {
  order: 0,
  screens: [
    { name: "start", View: Start },
    { name: "session", View: ChatScreen },
  ],
  sidebarEntries: [NewChatEntry],
  suggestions: SUGGESTIONS,
  actions: [
    {
      id: "new-chat",
      title: "New chat",
      icon: SquarePen,
      // The place is read when the action runs, so the new chat belongs to the project that is
      // then on screen.
      run: (app) => app.openChat({ projectId: app.place.get().projectId }),
    },
    {
      id: "new-window",
      title: "New window",
      icon: AppWindow,
      run: (app) => app.bridge.invokeDesktop("__openAppWindow"),
    },
  ],
};

function NewChatEntry() {
  const { run } = useApp();
  return (
    <NavItem icon={SquarePen} onClick={() => run("new-chat")}>
      New chat
    </NavItem>
  );
}

/** The app starts with a new chat in the selected project. */
function Start() {
  const { projects, openChat } = useApp();
  useEffect(() => {
    // This screen opens a chat whenever it mounts. If it stayed in the history, going back to it
    // would only lead forward again, so its entry is replaced.
    openChat({ projectId: projects.usual()?.id }, { replace: true });
  }, [projects, openChat]);
  return null;
}

function ChatScreen() {
  const { projects, chats, openChat, ...app } = useApp();
  const place = useStore(app.place);
  const { projectId, chatId } = place;
  // Called only to subscribe: `find` reads the lists but doesn't draw this screen again when they
  // change.
  useStore(projects.list);
  useStore(chats.byProject);
  const project = projects.find(projectId);
  // Undefined for a chat in no list, which the load below then asks the engine for. The key holds
  // the chat and whether it is unlisted, so `ses_1 true` turns into `ses_1 false` once the chat
  // appears in a list, and the load then gives undefined.
  const listed = chats.find(chatId);
  // The chats of scheduled runs are in no list.
  const unlisted = useLoad(
    async () =>
      projectId && chatId && !listed
        ? app.server.askEngine<Chat>(projectId, `GET /session/${chatId}`)
        : undefined,
    `${chatId} ${!listed}`,
  );

  // A place without a project id passes. Only an id that isn't found, or whose project is missing,
  // ends here. The check stands below the hooks because React needs the same hooks on each render.
  if (projectId && (!project || project.missing)) {
    return (
      <Screen title={project?.name}>
        <Empty>
          {project ? whyNoChats(project) : "This project is no longer in the list."}
          <Button onClick={() => openChat({ projectId: projects.usual()?.id })}>New chat</Button>
        </Empty>
      </Screen>
    );
  }

  // A listed chat comes before the loaded one, and the project's name is left out for the folder
  // of chats without a project.
  const title = (
    <>
      {project && !project.isChatFolder && <span className="soft">{project.name} / </span>}
      {titleOf(listed ?? unlisted.value)}
    </>
  );
  // The key gives each chat its own Conversation, so no scroll position or other state of the last
  // chat carries over. The Composer has no key and stays mounted, with the new place as its prop.
  return (
    <Screen title={title} bare>
      {projectId && chatId ? (
        <Conversation key={chatId} projectId={projectId} chatId={chatId} />
      ) : (
        <Welcome place={place} />
      )}
      <Composer place={place} />
    </Screen>
  );
}
