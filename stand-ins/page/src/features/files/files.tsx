// A project's files in the side panel: the list, an editor, and what the agent presented.
import "./files.css";
import FileText from "lucide-react/icons/file-text";
import FolderOpen from "lucide-react/icons/folder-open";
import PackageOpen from "lucide-react/icons/package-open";
import type { App } from "../../app/app.ts";
import type { Feature } from "../../app/feature.ts";
import { FileList } from "./file-list.tsx";
import { FileView } from "./file-view.tsx";
import { PresentedCard, PresentedList } from "./presented.tsx";

/**
 * The kind serves as the tab's id too, so there is one id for each of these views whatever the
 * project. Tabs of single files differ: their ids hold the project and the path.
 */
const opener = (kind: string, title: string) => ({
  title,
  open: ({ panel }: App) => panel.open({ id: kind, kind, title }),
});
/**
 * Each opener is used twice below, as a tab's offer and as an action. The "file" tab has no offer,
 * because it needs a `ProjectFile` to show.
 */
const [list, presented] = [opener("files", "Files"), opener("artifacts", "Artifacts")];

export const files: Feature = {
  order: 40,
  panelTabs: [
    { kind: "files", icon: FolderOpen, View: FileList, offer: list },
    { kind: "artifacts", icon: PackageOpen, View: PresentedList, offer: presented },
    { kind: "file", icon: FileText, View: FileView },
  ],
  toolCards: [{ tool: "present", View: PresentedCard }],
  actions: [
    { id: "show-files", title: "Show files", icon: FolderOpen, run: list.open },
    { id: "show-artifacts", title: "Show artifacts", icon: PackageOpen, run: presented.open },
  ],
};
