// What the shell asks of the page: the application menu's choices, and links that open the app.
import { useEffect } from "react";
import type { App } from "../../app/app.ts";
import { useApp } from "../../app/context.ts";
import type { Feature } from "../../app/feature.ts";
import { useStore } from "../../app/store.ts";

export const shell: Feature = {
  // Its links are those that no other feature took.
  order: 100,
  duties: [useMenuState],
  links: [openChatLink, openWebLink],
  actions: [
    {
      id: "toggle-sidebar",
      title: "Show or hide the sidebar",
      run: (app) => app.sidebarOpen.update((isOpen) => !isOpen),
    },
  ],
  start(app) {
    const { menu, links } = app.bridge;
    const run = (actionId: string) => void app.run(actionId).catch(app.notices.fail);
    menu.onAction(run);
    menu.onOpenSettings(() => run("settings.panel.open"));
    menu.onCheckForUpdates(() => run("check-for-updates"));
    menu.onToggleSidebar(() => run("toggle-sidebar"));
    menu.onZoom(app.appearance.zoom);
    links.onOpen((opened) => {
      for (const link of opened) openLink(link, app);
    });
    // This page shows no news of a version, so it has seen all there is.
    void app.bridge.acknowledgeLastRun();
  },
};

/** The menu offers its items while the app is shown, and only those that a feature answers. */
function useMenuState() {
  const { bridge, slot, sidebarOpen } = useApp();
  const isSidebarOpen = useStore(sidebarOpen);
  useEffect(() => {
    const has = (actionId: string) => slot("actions").some(({ id }) => id === actionId);
    void bridge.invokeDesktop("__setApplicationMenuSettingsShown", true);
    void bridge.invokeDesktop("__setApplicationMenuMacState", {
      ready: true,
      sidebarOpen: isSidebarOpen,
      artifacts: has("artifacts"),
      feedback: has("report-bug"),
      support: has("get-support"),
    });
  }, [bridge, slot, isSidebarOpen]);
}

function openLink(text: string, app: App) {
  const link = URL.parse(text);
  const isTaken = link && app.slot("links").some((open) => open(link, app));
  if (!isTaken) app.notices.fail(`The app has nothing to open for the link ${text}`);
}

/** The links of notifications name a chat. */
function openChatLink({ protocol, searchParams }: URL, app: App) {
  const [projectId, chatId] = [searchParams.get("workspace"), searchParams.get("session")];
  if (isWeb(protocol) || !projectId || !chatId) return false;
  app.openChat({ projectId, chatId });
  return true;
}

function openWebLink({ protocol, href }: URL, app: App) {
  if (!isWeb(protocol)) return false;
  void app.bridge.shell.openExternal(href).then((opened) => {
    if (!opened.ok) app.notices.fail(`Your browser didn't open ${href}: ${opened.error}`);
  });
  return true;
}

const isWeb = (protocol: string) => protocol === "https:" || protocol === "http:";
