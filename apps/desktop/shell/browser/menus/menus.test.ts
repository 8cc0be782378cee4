/*
 * Checks the rows a right-click offers by surface and by what was clicked, then the shortcut shown
 * on each platform. The same row builders feed the geometry checks, so adding a row, a separator
 * or a longer label can change the expected sizes too.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { ENGLISH_PANEL_TEXT as TEXT } from "@ombrelay/types/desktop/browser";
import { menuOverlayBounds, menuOverlaySize } from "./geometry.ts";
import { editMenuItems, messageMenuItems, type RightClicked, tabMenuItems } from "./rows.ts";

/**
 * Each case overrides only what it needs. The selection is a lone space, and the first case
 * expects no rows for it even though canCopy is true.
 */
const NOTHING: RightClicked = {
  isEditable: false,
  selectionText: " ",
  linkURL: "",
  mediaType: "none",
  editFlags: {
    canUndo: false,
    canRedo: true,
    canCut: true,
    canCopy: true,
    canPaste: true,
    canSelectAll: true,
  },
};
const FIELD = { ...NOTHING, isEditable: true, linkURL: "https://tea.example/" };

// A disabled row is in brackets, and "|" is a separator.
for (const [clicked, surface, rows] of [
  [{}, "app", ""],
  [{ selectionText: "tea", linkURL: "blob:picture" }, "artifact", "copy"],
  [
    { linkURL: "MAILTO:ann", mediaType: "image" },
    "page",
    "(copy) select-all | copy-link copy-image",
  ],
  [FIELD, "app", "(undo) redo | cut copy paste | select-all"],
] as const) {
  test(`a right-click in the ${surface} offers "${rows}"`, () => {
    const shown = editMenuItems({ ...NOTHING, ...clicked }, surface, TEXT, "linux").map(
      ({ id, disabled, separatorBefore }) =>
        `${separatorBefore ? "| " : ""}${disabled ? `(${id})` : id}`,
    );
    assert.equal(shown.join(" "), rows);
  });
}

test("each platform is shown its own shortcut for Redo", () => {
  const platforms = ["darwin", "win32", "linux"] as const;
  // Redo is the second row of an editable field, after Undo, so the index depends on that order.
  const shortcuts = platforms.map(
    (platform) => editMenuItems(FIELD, "app", TEXT, platform)[1]!.shortcut,
  );
  assert.deepEqual(shortcuts, ["⇧⌘Z", "Ctrl+Y", "Ctrl+Shift+Z"]);
});

test("a menu's view fits its rows, and the menu stays inside the window", () => {
  const all = { canCopyMessage: true, canQuote: true, canBranch: true, openInNewWindow: true };
  assert.deepEqual(menuOverlaySize(messageMenuItems(all, TEXT, "linux")), {
    width: 332,
    height: 290,
  });
  // Six rows and two separators take 6 * 34 + 2 * 9 = 222, and insets and shadow add 12 + 56. The
  // width is the least one for menus with shortcuts, 256, plus 28 of shadow on both sides.
  assert.deepEqual(menuOverlaySize(editMenuItems(FIELD, "app", TEXT, "linux")), {
    width: 312,
    height: 290,
  });
  const room = { window: { width: 1000, height: 700 }, zoom: 1 };
  const at = (x: number, y: number) => menuOverlayBounds({ x, y }, tabMenuItems("", TEXT), room);
  // The view starts 28 left of and 12 above the point, so that the menu's own corner, not its
  // shadow's, lands on it.
  assert.deepEqual(at(100, 100), { x: 72, y: 88, width: 252, height: 213 });
  // At the top the menu is pushed down to 12, which the shadow's 12 brings back to 0.
  assert.partialDeepStrictEqual(at(980, 0), { x: 1000 - 12 - 196 - 28, y: 0 });
});
