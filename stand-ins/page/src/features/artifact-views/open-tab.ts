/*
 * Opens a published artifact as a panel tab whose data is the link itself, which artifactOf reads
 * back for the tab's view.
 */
import type { App } from "../../app/app.ts";
import type { PanelTab } from "../../app/panel.ts";

export const ARTIFACT_TAB = "published-artifact";

type Link = { id: string; name: string | null };

export const artifactOf = (tab: PanelTab) => tab.data as Link;

export function openArtifactTab({ panel }: App, link: Link) {
  // The same artifact gives the same tab id.
  const id = `${ARTIFACT_TAB}:${link.id}`;
  panel.open({ id, kind: ARTIFACT_TAB, title: link.name ?? "Artifact", data: link });
}
