// What a chat shows before its first message.
import ChevronDown from "lucide-react/icons/chevron-down";
import Folder from "lucide-react/icons/folder";
import FolderSearch from "lucide-react/icons/folder-search";
import MessageCircle from "lucide-react/icons/message-circle";
import MessageCircleQuestion from "lucide-react/icons/message-circle-question-mark";
import PenLine from "lucide-react/icons/pen-line";
import SquareTerminal from "lucide-react/icons/square-terminal";
import { useApp } from "../../app/context.ts";
import type { Place } from "../../app/routes.ts";
import { useStore } from "../../app/store.ts";
import { focusComposer } from "../../ui/focus.ts";
import { Mark } from "../../ui/layout.tsx";
import { Menu } from "../../ui/menu.tsx";

/** The stand-in model understands these. */
export const SUGGESTIONS = [
  { icon: FolderSearch, title: "Look around", prompt: "list the files" },
  { icon: PenLine, title: "Write a file", prompt: "write a haiku to poem.txt, then read poem.txt" },
  { icon: SquareTerminal, title: "Run a command", prompt: "run `date`" },
  { icon: MessageCircleQuestion, title: "See what else works", prompt: "what can you do?" },
];

/**
 * The cards come from the `suggestions` slot, so what is offered depends on what is registered
 * there. The choice of a project shows only while the place has no chat id, because an existing
 * chat already belongs to a project.
 */
export function Welcome({ place }: { place: Place }) {
  const app = useApp();
  // Replaces the text of the draft but sends nothing: the member can still change the prompt.
  const suggest = (prompt: string) => {
    app.drafts.of(place).text.set(prompt);
    focusComposer();
  };
  return (
    <div className="scroller welcome">
      <div className="column">
        <header>
          <Mark />
          <h2>What shall we work on?</h2>
          {!place.chatId && <ProjectChoice place={place} />}
        </header>
        <div className="suggestions">
          {app.slot("suggestions").map(({ icon: Icon, title, prompt }) => (
            <button key={title} type="button" className="card" onClick={() => suggest(prompt)}>
              <span className="line">
                <Icon /> {title}
              </span>
              <span className="soft small clip">{prompt}</span>
            </button>
          ))}
        </div>
      </div>
    </div>
  );
}

/**
 * Choosing a project opens the place of a new chat there and takes the typed text along.
 */
function ProjectChoice({ place }: { place: Place }) {
  const { projects, drafts, openChat } = useApp();
  // The chat folder isn't offered by name. "No project" stands for it: without a project id,
  // `createEnsureChat` puts the new chat there.
  const offered = useStore(projects.list).filter((one) => !one.missing && !one.isChatFolder);
  const choose = (projectId?: string) => {
    // Only the text comes along: an attached file lies in the project it was attached in.
    const text = drafts.of(place).text.get();
    // The text was read before this, and emptying comes before writing. If the current project is
    // chosen again and both places share one draft, the other order would wipe the text just
    // carried over.
    drafts.of(place).text.set("");
    // An empty text isn't carried over, so a draft that already waits in the chosen project
    // survives. A text that isn't empty replaces it.
    if (text) drafts.of({ projectId }).text.set(text);
    openChat({ projectId });
  };
  return (
    <Menu
      label="Choose the chat's project"
      icon={ChevronDown}
      text={projects.find(place.projectId)?.name ?? "No project"}
      items={[
        ...offered.map(({ id, name }) => ({ title: name, icon: Folder, run: () => choose(id) })),
        { title: "No project", icon: MessageCircle, run: () => choose() },
      ]}
    />
  );
}
