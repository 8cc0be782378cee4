// Side-panel tabs for published artifacts, and for previews of a project's pages.
import "./artifact-views.css";
import Eye from "lucide-react/icons/eye";
import Globe from "lucide-react/icons/globe";
import type { App } from "../../app/app.ts";
import type { Feature } from "../../app/feature.ts";
import { FailureLine } from "../publishing/cards.tsx";
import { ArtifactTab } from "./artifact-tab.tsx";
import { ARTIFACT_TAB, artifactOf, openArtifactTab } from "./open-tab.ts";
import { PREVIEW_TAB, PreviewRow, PreviewTab } from "./preview-tab.tsx";

/**
 * Connects the shell's events to the panel once, at start. When the shell hands focus back from a
 * native page, it goes to the selected tab, so that keyboard users don't lose their place.
 */
function followShell(app: App) {
  const { bridge, panel, account } = app;
  bridge.publishedArtifacts.onOpenRequested((link) => openArtifactTab(app, link));
  bridge.publishedArtifacts.onFocusReturned(() => {
    document.querySelector<HTMLElement>('.panel [role="tab"][aria-selected="true"]')?.focus();
  });
  // The shell has ended their views.
  account.signIn.subscribe(() => {
    // Any status but "signed_in", a missing state included, closes the artifact tabs. Previews
    // have another kind and stay open.
    if (account.signIn.get()?.status === "signed_in") return;
    for (const { id, kind } of panel.state.get().tabs) if (kind === ARTIFACT_TAB) panel.close(id);
  });
}

export const artifactViews: Feature = {
  start: followShell,
  fileRows: [PreviewRow],
  toolCards: [{ tool: "read_artifact", View: FailureLine }],
  panelTabs: [
    {
      kind: ARTIFACT_TAB,
      icon: Globe,
      View: ArtifactTab,
      // The native view lives in the shell, so removing the tab's component isn't enough to end
      // it.
      onClose: (tab, { bridge }) => bridge.publishedArtifacts.close(artifactOf(tab).id),
    },
    { kind: PREVIEW_TAB, icon: Eye, View: PreviewTab },
  ],
};
