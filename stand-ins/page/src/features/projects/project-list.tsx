// The sidebar's projects, each with its chats.
import Folder from "lucide-react/icons/folder";
import FolderOpen from "lucide-react/icons/folder-open";
import FolderPlus from "lucide-react/icons/folder-plus";
import Plus from "lucide-react/icons/plus";
import { useState } from "react";
import { useApp } from "../../app/context.ts";
import { useStore } from "../../app/store.ts";
import { titleOf } from "../../chats/chat-lists.ts";
import { type Project, whyNoChats } from "../../chats/projects.ts";
import { IconButton, NavItem, Spinner } from "../../ui/button.tsx";
import { Badge } from "../../ui/layout.tsx";
import { Menu } from "../../ui/menu.tsx";
import { chatMenu, projectMenu } from "./menus.ts";

/**
 * How many chats a collapsed list shows by position alone. Chats that are open, busy or waiting
 * come on top of this number.
 */
const CHATS_AT_FIRST = 6;

/**
 * Splits one list in two. The entry marked isChatFolder holds the chats without a project, so it
 * is left out of the projects and its chats get a section of their own. If its folder is missing,
 * the reason stands in place of the chats.
 */
export function ProjectList() {
  const { projects, openChat, run } = useApp();
  const list = useStore(projects.list);
  const chatFolder = list.find(({ isChatFolder }) => isChatFolder);
  // These ids must match the actions registered in projects.tsx, since run finds the action by its
  // id.
  const ways = [
    { title: "New project", icon: FolderPlus, run: () => run("new-project") },
    { title: "Open a folder", icon: FolderOpen, run: () => run("open-folder") },
  ];
  return (
    <>
      <section aria-label="Projects">
        <header className="list-heading">
          <h2>Projects</h2>
          <Menu label="Add a project" icon={Plus} items={ways} />
        </header>
        {list
          .filter(({ isChatFolder }) => !isChatFolder)
          .map((project) => (
            <ProjectEntry key={project.id} project={project} />
          ))}
      </section>
      <section aria-label="Chats without a project">
        <header className="list-heading">
          <h2>Chats</h2>
          <IconButton icon={Plus} label="New chat without a project" onClick={() => openChat({})} />
        </header>
        {chatFolder?.missing && <p className="soft small">{whyNoChats(chatFolder)}</p>}
        {chatFolder && !chatFolder.missing && <ChatList projectId={chatFolder.id} />}
      </section>
    </>
  );
}

/**
 * The open folder icon needs only that the route is in this project. The highlight is stricter: it
 * also needs the session screen and no chat, because an open chat is highlighted in its own row
 * instead. A missing project keeps its row and menu but loses its list of chats.
 */
function ProjectEntry({ project }: { project: Project }) {
  const app = useApp();
  const { screen, projectId, chatId } = useStore(app.route);
  return (
    <section className="project" aria-label={project.name}>
      <div className="entry">
        <NavItem
          icon={projectId === project.id ? FolderOpen : Folder}
          title={project.path}
          current={screen === "session" && projectId === project.id && !chatId}
          trailing={project.missing && <Badge tone="warning">Not found</Badge>}
          onClick={() => app.openChat({ projectId: project.id })}
        >
          {project.name}
        </NavItem>
        <Menu label={`More for ${project.name}`} items={projectMenu(app, project)} />
      </div>
      {!project.missing && <ChatList projectId={project.id} />}
    </section>
  );
}

/**
 * Draws one project's chats, or those of the chat folder. It reads the shared stores itself, so
 * ProjectEntry passes only an id.
 */
function ChatList({ projectId }: { projectId: string }) {
  const app = useApp();
  const chats = useStore(app.chats.byProject)[projectId] ?? [];
  // An entry for the project means that older chats can still be read. The comparison with
  // undefined lets a falsy entry such as 0 count too.
  const hasOlder = useStore(app.chats.olderFrom)[projectId] !== undefined;
  const statuses = useStore(app.chats.statuses);
  const waiting = useStore(app.chats.waiting);
  const { chatId: currentId } = useStore(app.route);
  // Each list has its own switch and starts collapsed whenever it is mounted.
  const [showsAll, setShowsAll] = useState(false);

  // Waiting wins over busy, so a chat that runs and waits shows only the badge. An idle chat, or
  // one without a known status, gives a falsy value, and the filter below relies on that.
  const signOf = (id: string) => {
    if (waiting.some(({ chatId }) => chatId === id)) return <Badge tone="warning">Waiting</Badge>;
    return statuses[id] && statuses[id].type !== "idle" && <Spinner />;
  };
  // Of ten idle chats with the one at index 8 open, a collapsed list shows seven: indexes 0 to 5,
  // and 8. The filter keeps the order, so the open chat comes after the first six.
  const shown = chats.filter(
    ({ id }, at) => showsAll || at < CHATS_AT_FIRST || id === currentId || signOf(id),
  );
  // Older chats can be fetched only once the list is expanded. With four chats loaded and older
  // ones left, "Show all" appears although no loaded chat is hidden, because it leads to "Show
  // older chats".
  return (
    <div className="chat-list">
      {shown.map((chat) => (
        <div key={chat.id} className="entry">
          <NavItem
            current={chat.id === currentId}
            trailing={signOf(chat.id)}
            onClick={() => app.openChat({ projectId, chatId: chat.id })}
          >
            {titleOf(chat)}
          </NavItem>
          <Menu label={`More for ${titleOf(chat)}`} items={chatMenu(app, projectId, chat)} />
        </div>
      ))}
      {showsAll && hasOlder && (
        <NavItem onClick={() => app.chats.readOlder(projectId).catch(app.notices.fail)}>
          <span className="soft small">Show older chats</span>
        </NavItem>
      )}
      {(chats.length > CHATS_AT_FIRST || hasOlder) && (
        <NavItem onClick={() => setShowsAll(!showsAll)}>
          <span className="soft small">{showsAll ? "Show fewer" : "Show all"}</span>
        </NavItem>
      )}
    </div>
  );
}
