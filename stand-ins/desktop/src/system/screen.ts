// One screen. While a viewer is open it takes the viewer's density, and a maximised window its size.
import type { Display, Rectangle, Screen } from "electron";
import { apiEmitter, apiObject } from "../api/objects.ts";
import { type Context, requireReady } from "../context.ts";

const USUAL_SIZE = { width: 1920, height: 1080 };

export type Displays = ReturnType<typeof createDisplays>;

export function createDisplays(context: Context) {
  let current = { ...USUAL_SIZE, density: 1 };
  const workArea = (): Rectangle => ({ x: 0, y: 0, width: current.width, height: current.height });

  function display(): Display {
    requireReady(context, "screen");
    // Never smaller than usual, so that saved windows still count as being on the screen.
    const width = Math.max(current.width, USUAL_SIZE.width);
    const height = Math.max(current.height, USUAL_SIZE.height);
    return apiObject<Display>("Display", {
      id: 1,
      bounds: { x: 0, y: 0, width, height },
      workArea: { x: 0, y: 0, width, height },
      size: { width, height },
      workAreaSize: { width, height },
      scaleFactor: current.density,
    });
  }

  return {
    workArea,
    density: () => current.density,
    follow: (viewer: typeof current) => void (current = viewer),
    screen: apiEmitter<Screen>("screen", {
      getAllDisplays: () => [display()],
      getPrimaryDisplay: display,
      getDisplayMatching: display,
      getDisplayNearestPoint: display,
    }),
  };
}
