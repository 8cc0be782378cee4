// Which rows each menu has.
import type { MessageMenuFacts, PanelText } from "@ombrelay/types/desktop/browser";
import type { OverlayMenuItem as Item } from "@ombrelay/types/desktop/menu-overlay";
import type { ContextMenuParams, EditFlags } from "electron";
import { isMailAddress, isWebAddress } from "../addresses.ts";

/** What shows the right-clicked page: an app or pane window, a browser tab, or an artifact's view. */
export type Surface = "app" | "page" | "artifact";

/**
 * The two edit flags are left out because no row depends on them, so a caller can pass a plain
 * object without them.
 */
export type RightClicked = Pick<
  ContextMenuParams,
  "isEditable" | "selectionText" | "linkURL" | "mediaType"
> & { editFlags: Omit<EditFlags, "canDelete" | "canEditRichly"> };

/**
 * A key may be a whole combination: "C" gives "⌘C" on a Mac and "Ctrl+C" elsewhere, and "Shift+Z"
 * gives "Ctrl+Shift+Z".
 */
const shortcutOf = (key: string, platform: NodeJS.Platform) =>
  platform === "darwin" ? `⌘${key}` : `Ctrl+${key}`;

/**
 * When there is nothing to copy, the row stays in the menu but is disabled. A caller that wants no
 * row at all must leave it out itself.
 */
const copyRow = (isPossible: boolean, text: PanelText, platform: NodeJS.Platform): Item => ({
  id: "copy",
  label: text.copy,
  shortcut: shortcutOf("C", platform),
  disabled: !isPossible,
});

/**
 * The list can be empty: a click in an app window with no selection, link or image under it yields
 * no rows, so the caller must cope with that.
 */
export function editMenuItems(
  clicked: RightClicked,
  surface: Surface,
  text: PanelText,
  platform: NodeJS.Platform,
): Item[] {
  // An editable field takes precedence over the rest, so a link or image in it adds no rows of its
  // own.
  if (clicked.isEditable) return editingRows(clicked.editFlags, text, platform);
  const rows: Item[] = [];
  // A selection of nothing but spaces or line breaks counts as none.
  const hasSelection = clicked.selectionText.trim() !== "";
  if (hasSelection || surface === "page") rows.push(copyRow(hasSelection, text, platform));
  // Anywhere but in a browser tab, it would select the whole window.
  if (surface === "page") {
    rows.push({ id: "select-all", label: text.selectAll, shortcut: shortcutOf("A", platform) });
  }
  const targets: Item[] = [];
  if (isWebAddress(clicked.linkURL) || isMailAddress(clicked.linkURL)) {
    targets.push({ id: "copy-link", label: text.copyLinkAddress });
  }
  if (clicked.mediaType === "image") targets.push({ id: "copy-image", label: text.copyImage });
  // The line is drawn only between two groups, never above a menu's first row. An image in a
  // browser tab with nothing selected gives a disabled copy row, select all, a separator and then
  // the image row. The object changed here was made in this call, so no other menu sees the
  // change.
  if (targets[0] && rows.length > 0) targets[0].separatorBefore = true;
  return [...rows, ...targets];
}

function editingRows(can: RightClicked["editFlags"], text: PanelText, platform: NodeJS.Platform) {
  const row = (id: string, label: string, key: string, isPossible: boolean): Item => {
    return { id, label, shortcut: shortcutOf(key, platform), disabled: !isPossible };
  };
  // Windows shows Ctrl+Y and Linux Ctrl+Shift+Z. On a Mac this would read "⌘Shift+Z", so the list
  // below replaces it with the usual symbols.
  const redo = row("redo", text.redo, platform === "win32" ? "Y" : "Shift+Z", can.canRedo);
  return [
    row("undo", text.undo, "Z", can.canUndo),
    platform === "darwin" ? { ...redo, shortcut: "⇧⌘Z" } : redo,
    { ...row("cut", text.cut, "X", can.canCut), separatorBefore: true },
    copyRow(can.canCopy, text, platform),
    row("paste", text.paste, "V", can.canPaste),
    { ...row("select-all", text.selectAll, "A", can.canSelectAll), separatorBefore: true },
  ];
}

export function messageMenuItems(
  facts: MessageMenuFacts,
  text: PanelText,
  platform: NodeJS.Platform,
): Item[] {
  // Facts that don't mention a selection leave the copy row disabled.
  const { selected = false, canCopyMessage, canQuote, canBranch, openInNewWindow } = facts;
  // Facts that are false or missing leave a false or undefined entry here. The new-window row
  // shares a group with the branch row, so it draws the separator itself only when that row is
  // absent.
  const rows: (Item | false | undefined)[] = [
    copyRow(selected, text, platform),
    canCopyMessage && { id: "copy-message", label: text.copyMessage },
    { id: "select-message", label: text.selectAll },
    canQuote && { id: "quote-in-reply", label: text.quoteInReply, separatorBefore: true },
    canBranch && { id: "branch", label: text.branchInNewChat, separatorBefore: true },
    openInNewWindow && {
      id: "open-in-new-window",
      label: text.openInNewWindow,
      separatorBefore: !canBranch,
    },
  ];
  return rows.filter((row) => !!row);
}

/** `url` is empty for a tab without an address. */
export const tabMenuItems = (url: string, text: PanelText): Item[] => [
  { id: "copy-url", label: text.copyLink, iconName: "copy", disabled: !url },
  {
    id: "open-external",
    label: text.openInBrowser,
    iconName: "external",
    disabled: !isWebAddress(url),
  },
  { id: "close-tab", label: text.closeTab, iconName: "close", separatorBefore: true },
  { id: "close-all-tabs", label: text.closeAllTabs, iconName: "close" },
];
