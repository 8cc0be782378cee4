// The size and the place of a menu's view. The overlay page draws its rows in these same measures.
import { fieldsOf } from "@ombrelay/foundation/values/plain-object";
import type { OverlayMenuItem } from "@ombrelay/types/desktop/menu-overlay";
import type { Point } from "@ombrelay/types/desktop/native-views";
import type { Rectangle, Size } from "electron";

const ROW_HEIGHT = 34;
const SEPARATOR_HEIGHT = 9;
const GROUP_INSET = 6;
const MENU_SHADOW_ROOM = { top: 12, side: 28, bottom: 44 };
const TAB_MENU_WIDTH = 196;
const TEXT_MENU_WIDTH = 256;
const WIDEST_MENU = 360;
const CHARACTER_WIDTH = 7.6;
/** A row's padding and the group's inset, on both sides. */
const ROW_CHROME = 32;
/** A gap, and a shortcut as long as "Ctrl+Shift+Z". */
const SHORTCUT_ROOM = 74;
/** The least distance between a menu and the window's edges. */
const MENU_EDGE = 12;

/** The size of the view at zoom 1, with the space for the menu's shadow. */
export function menuOverlaySize(items: OverlayMenuItem[]): Size {
  const { top, side, bottom } = MENU_SHADOW_ROOM;
  const least = items.some(({ shortcut }) => shortcut) ? TEXT_MENU_WIDTH : TAB_MENU_WIDTH;
  const widths = items.map(
    ({ label, shortcut }) =>
      Math.ceil(label.length * CHARACTER_WIDTH) + ROW_CHROME + (shortcut ? SHORTCUT_ROOM : 0),
  );
  const separators = items.filter(({ separatorBefore }) => separatorBefore).length;
  const rows = items.length * ROW_HEIGHT + separators * SEPARATOR_HEIGHT;
  return {
    width: Math.min(Math.max(least, ...widths), WIDEST_MENU) + 2 * side,
    height: rows + 2 * GROUP_INSET + top + bottom,
  };
}

/** Puts the menu's corner at the point, but inside the window. Only its shadow may reach outside. */
export function menuOverlayBounds(
  point: Point,
  items: OverlayMenuItem[],
  { window, zoom }: { window: Size; zoom: number },
): Rectangle {
  const size = menuOverlaySize(items);
  const [width, height] = [Math.ceil(size.width * zoom), Math.ceil(size.height * zoom)];
  const room = (edge: keyof typeof MENU_SHADOW_ROOM) => Math.round(MENU_SHADOW_ROOM[edge] * zoom);
  const start = (wanted: number, length: number, available: number) =>
    Math.max(Math.min(wanted, available - MENU_EDGE - length), MENU_EDGE);
  return {
    x: start(point.x, width - 2 * room("side"), window.width) - room("side"),
    y: start(point.y, height - room("top") - room("bottom"), window.height) - room("top"),
    width,
    height,
  };
}

/** A point that a page sent in its CSS pixels, in the window's; the corner for anything else. */
export function normalizeMenuOverlayPoint(sent: unknown, zoom: number): Point {
  const { x, y } = fieldsOf(sent) as Point;
  if (!Number.isFinite(x) || !Number.isFinite(y)) return { x: 0, y: 0 };
  return { x: Math.round(x * zoom), y: Math.round(y * zoom) };
}
