// The page's start. Its controls do nothing until the last step is done.
import { path, workspaceIn } from "./address.ts";
import { createChat } from "./chat.ts";
import { addEntry } from "./chat-log.ts";
import { attempt } from "./elements.ts";
import { refreshHost, showWorkspaceUrl } from "./host.ts";
import { apiFetch } from "./requests.ts";
import { createShare } from "./share.ts";
import { readToken } from "./stored.ts";
import { wireTabs } from "./tabs.ts";
import { createWorkspaceLists } from "./workspace-lists.ts";

async function main() {
  const workspaceId = workspaceIn(location.pathname);
  if (!workspaceId) return openFirstWorkspace();

  const chat = createChat(workspaceId);
  const share = createShare(workspaceId);
  const lists = createWorkspaceLists(workspaceId);
  showWorkspaceUrl(workspaceId);
  await refreshHost(workspaceId);
  await chat.start();

  // The keys are the ids of tab elements. A tab without an entry here only shows its panel.
  wireTabs({
    "share-tab": share.listTokens,
    "skills-tab": lists.listSkills,
    "plugins-tab": lists.listPlugins,
    "apps-tab": lists.listMcpServers,
  });
  // If a step above throws, attempt shows the failure and no button gets its listener.
  for (const { listen } of [chat, share, lists]) listen();
}

async function openFirstWorkspace() {
  const say = (content: string) => addEntry({ role: "system", content });
  if (!readToken()) {
    return say("Open this as /ui#token=<token> or /w/<workspaceId>/ui#token=<token>");
  }
  type List = { activeId?: string; items?: { id: string }[] };
  // A failed request counts as an empty answer, so both end in the same chat entry.
  const list = await apiFetch<List>("/workspaces").catch(() => undefined);
  const id = list?.activeId ?? list?.items?.[0]?.id;
  if (!id) return say("No workspace configured.");
  // Replacing keeps the address without a workspace out of the history, so Back doesn't lead into
  // this redirect again. The new address carries no token; readToken has already put it in
  // sessionStorage.
  location.replace(path`/w/${id}/ui`);
}

attempt(main, "Startup failed");
