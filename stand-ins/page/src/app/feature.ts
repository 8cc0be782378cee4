// What a feature can add to the page. Every field is optional; README.md shows an example.
import type { LucideIcon } from "lucide-react";
import type { ComponentType, MouseEvent, ReactNode } from "react";
import type { Draft } from "../chats/drafts.ts";
import type { PermissionReply, PermissionRequest, ToolPart } from "../clients/engine-types.ts";
import type { App } from "./app.ts";
import type { PanelTab } from "./panel.ts";
import type { Place } from "./routes.ts";

export type Feature = {
  /** Lower numbers come first wherever features stand side by side; 50 when missing. */
  order?: number;
  /** Runs once as the page loads, before the server is up and whatever the gates say. */
  start?(app: App): void;
  /** Shows its children, which are the app, or a screen of its own in their place. */
  gates?: ComponentType<{ children: ReactNode }>[];
  /** Hooks that run while the app is open, behind all gates. */
  duties?: (() => void)[];
  /** Each is shown at the route "/" + its name. */
  screens?: { name: string; View: ComponentType }[];
  /** Above the list of projects, in it, and below it. */
  sidebarEntries?: ComponentType[];
  sidebarSections?: ComponentType[];
  sidebarFooter?: ComponentType[];
  settingsSections?: { id: string; title: string; icon: LucideIcon; View: ComponentType }[];
  panelTabs?: PanelTabKind[];
  /** Rows above a project's file in the side panel. `path` lies below the project's folder. */
  fileRows?: ComponentType<FileRowProps>[];
  /** Buttons in the composer's bottom row, and rows above its text. */
  composerActions?: ComponentType<ComposerProps>[];
  composerRows?: ComponentType<ComposerProps>[];
  /** Shown below the folded line of a call of that tool. */
  toolCards?: { tool: string; View: ComponentType<ToolCardProps> }[];
  /** Shown in place of the plain card for a question about that permission. */
  permissionCards?: { permission: string; View: ComponentType<PermissionCardProps> }[];
  /** What an empty chat offers to ask. */
  suggestions?: { title: string; prompt: string; icon: LucideIcon }[];
  actions?: Action[];
  /** Each is offered the links that open the app, and returns true for one that it took. */
  links?: ((link: URL, app: App) => boolean)[];
};

/** Run by the application menu, the search dialog and the control surface, by its id. */
export type Action = {
  id: string;
  title: string;
  /** With an icon it needs no arguments, and the search dialog offers it. */
  icon?: LucideIcon;
  /** A query only reads. */
  kind?: "query" | "command";
  run(app: App, args: Record<string, unknown>): unknown;
};

export type PanelTabKind = {
  kind: string;
  icon: LucideIcon;
  /** Stays mounted for as long as its tab is open; `shown` is false behind another tab. */
  View: ComponentType<{ tab: PanelTab; shown: boolean }>;
  /** How the panel offers a new tab of this kind. */
  offer?: { title: string; open(app: App): unknown };
  /** The member asked for the tab's menu, by a right-click or from the keyboard. */
  onMenu?(tab: PanelTab, app: App, event: MouseEvent): unknown;
  /** Closes the tab in the panel's place. The member may still be asked whether to keep it. */
  onClose?(tab: PanelTab, app: App): unknown;
};

export type ComposerProps = {
  place: Place;
  draft: Draft;
  /** Creates the chat if it is still a new one, and returns where it is. */
  ensureChat(): Promise<{ projectId: string; chatId: string }>;
};

export type FileRowProps = { projectId: string; path: string; shown: boolean };

export type ToolCardProps = { part: ToolPart; projectId: string };

export type PermissionCardProps = {
  request: PermissionRequest;
  /** The tool call that waits, once the chat shows it. */
  call: ToolPart | undefined;
  projectId: string;
  reply(reply: PermissionReply): Promise<void>;
};

type Slots = Required<Omit<Feature, "order" | "start">>;

/** Returns a function that lists what all features add to one slot. */
export function slotsOf(features: Feature[]) {
  const ordered = features.toSorted((a, b) => (a.order ?? 50) - (b.order ?? 50));
  return <Slot extends keyof Slots>(slot: Slot) =>
    ordered.flatMap((feature): unknown[] => feature[slot] ?? []) as Slots[Slot];
}
