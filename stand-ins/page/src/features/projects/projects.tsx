/*
 * Puts the project list in the sidebar, offers the actions that create or open a project, and
 * keeps the selected project in step with the place in view. From the start on, each change of
 * place selects its project, if it is a known one. When startup is ready, the window may move once
 * to the project that the start selected. Creating and opening a project both go through
 * projects.add, whose id the new chat is opened with.
 */
import "./projects.css";
import FolderOpen from "lucide-react/icons/folder-open";
import FolderPlus from "lucide-react/icons/folder-plus";
import type { App } from "../../app/app.ts";
import type { Feature } from "../../app/feature.ts";
import { askForText } from "../../ui/dialog.tsx";
import { ProjectList } from "./project-list.tsx";

export const projects: Feature = {
  order: 10,
  sidebarSections: [ProjectList],
  actions: [
    { id: "new-project", title: "New project", icon: FolderPlus, run: createProject },
    { id: "open-folder", title: "Open a folder as a project", icon: FolderOpen, run: openFolder },
    { id: "projects", title: "Show the projects", run: (app) => app.sidebarOpen.set(true) },
  ],
  start: followSelection,
};

function followSelection({ place, route, startup, projects, notices, openChat }: App) {
  // The next start boots in the project that was used last.
  place.subscribe(() => {
    const project = projects.find(place.get().projectId);
    if (project) projects.select(project.id).catch(notices.fail);
  });

  // A window comes back at its old route, which gives way to a project that the start selected.
  const restored = route.get();
  // The callback calls stop, so subscribe must return before the callback first sees "ready".
  // Stopping there makes this a single check.
  const stop = startup.state.subscribe(() => {
    if (startup.state.get() !== "ready") return;
    stop();
    // Compared by identity: if the route is no longer the object read at the start, the window has
    // moved since and is left where it is.
    if (route.get() !== restored || !projects.wasSelectedByStart()) return;
    const projectId = projects.usual()?.id;
    if (projectId !== restored.projectId) openChat({ projectId }, { replace: true });
  });
}

async function createProject(app: App) {
  const name = await askForText(app, { title: "New project", label: "Name", action: "Create" });
  if (!name) return;
  const folder = await app.bridge.invokeDesktop("createProjectFolder", name);
  // The folder must exist before it is added, and the chat needs the id that add returns.
  app.openChat({ projectId: await app.projects.add(folder, name) });
}

async function openFolder(app: App) {
  const folder = await app.bridge.invokeDesktop("pickDirectory", {
    title: "Open a folder as a project",
  });
  if (typeof folder === "string") app.openChat({ projectId: await app.projects.add(folder) });
}
