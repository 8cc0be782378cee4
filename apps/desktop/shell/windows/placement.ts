// Where a window opens.
import { fieldsOf } from "@ombrelay/foundation/values/plain-object";
import type { Rectangle } from "electron";

// The smallest window that the app opens by itself. The member may drag one smaller.
const MIN_WIDTH = 520;
const MIN_HEIGHT = 480;
const CASCADE = 28;
/** Windows counts an invisible border to a window, so one at the screen's edge reaches beyond it. */
const BORDER = 8;

/** Bounds a little below and to the right of `from`, so that the new window doesn't hide it. */
export function cascadeFrom(from: Rectangle, area: Rectangle): Rectangle {
  const right = area.x + area.width;
  const bottom = area.y + area.height;
  const x = from.x + CASCADE + from.width <= right ? from.x + CASCADE : area.x;
  const y = from.y + CASCADE + from.height <= bottom ? from.y + CASCADE : area.y;
  if (x !== from.x || y !== from.y) return { x, y, width: from.width, height: from.height };
  // The opener fills the screen, so the new window must shrink to be told from it.
  return {
    x: x + CASCADE,
    y: y + CASCADE,
    width: Math.max(MIN_WIDTH, Math.min(from.width, right - x - CASCADE)),
    height: Math.max(MIN_HEIGHT, Math.min(from.height, bottom - y - CASCADE)),
  };
}

/**
 * Stored bounds, if they are sound and the member could reach the window's title bar there. A larger
 * screen may have gone since, and with it the window's far edges, so these are brought back.
 */
export function usableBounds(stored: unknown, workAreas: Rectangle[]): Rectangle | undefined {
  const { x, y, width, height } = fieldsOf(stored);
  if (!isNumber(x) || !isNumber(y) || !isNumber(width) || !isNumber(height)) return undefined;
  const area = workAreas.find(
    (area) =>
      x + 80 > area.x &&
      x < area.x + area.width - 80 &&
      y >= area.y - BORDER &&
      y < area.y + area.height - 40,
  );
  if (!area || width < MIN_WIDTH || height < MIN_HEIGHT) return undefined;
  // Of all screens, since a window may lie across two.
  const right = Math.max(...workAreas.map((one) => one.x + one.width));
  const bottom = Math.max(...workAreas.map((one) => one.y + one.height));
  if (x + width <= right + BORDER && y + height <= bottom + BORDER) return { x, y, width, height };
  const size = {
    width: Math.min(width, right - area.x),
    height: Math.min(height, bottom - area.y),
  };
  return { x: Math.min(x, right - size.width), y: Math.min(y, bottom - size.height), ...size };
}

const isNumber = (value: unknown): value is number => Number.isFinite(value);
