// A window's place, size and state. It has no frame, so its content is as large as itself.
import type { BrowserWindow, BrowserWindowConstructorOptions, Rectangle } from "electron";

/**
 * Keeps a window's normal bounds apart from its maximized and full-screen flags, and works out the
 * current bounds from the three. Each change goes through layOut, which hands the new bounds to
 * the owner and then raises the events. The owner calls layOut too when the work area has changed.
 */
type Needs = {
  options: BrowserWindowConstructorOptions;
  workArea(): Rectangle;
  /** Raises an event of the window. */
  announce(name: string): void;
  resized(bounds: Rectangle): void;
};

export function geometryMembers({ options, workArea, announce, resized }: Needs) {
  const { width = 800, height = 600, minWidth = 1, minHeight = 1 } = options;
  // Centres a window without a given place: 800 in a work area of 1280 starts at 240. One wider
  // than the area starts at 0, not at a negative place.
  const x = options.x ?? Math.max(0, Math.round((workArea().width - width) / 2));
  const y = options.y ?? Math.max(0, Math.round((workArea().height - height) / 2));
  const withMinimum = (wanted: Rectangle) => ({
    ...wanted,
    width: Math.max(wanted.width, minWidth),
    height: Math.max(wanted.height, minHeight),
  });
  let normal = withMinimum({ x, y, width, height });
  let isMaximized = false;
  let isFullScreen = false;

  // The normal bounds aren't touched by maximizing or full screen, so leaving those states brings
  // them back.
  const bounds = () => ({ ...(isMaximized || isFullScreen ? workArea() : normal) });
  const size = () => [bounds().width, bounds().height];

  function layOut(...events: string[]) {
    // Comes before the events, so that their listeners find the new size already applied.
    resized(bounds());
    for (const name of ["resize", ...events]) announce(name);
  }

  function setBounds(wanted: Partial<Rectangle>) {
    normal = withMinimum({ ...normal, ...wanted });
    isMaximized = false;
    layOut();
  }

  function setMaximized(value: boolean) {
    if (isMaximized === value) return;
    isMaximized = value;
    layOut(value ? "maximize" : "unmaximize");
  }

  // Gives the owner the first size without raising events. It runs inside this call, so whatever
  // resized uses must exist by then.
  resized(bounds());
  return {
    layOut,
    members: {
      getBounds: bounds,
      getContentBounds: bounds,
      getNormalBounds: () => ({ ...normal }),
      getSize: size,
      getContentSize: size,
      getMinimumSize: () => [minWidth, minHeight],
      setBounds,
      setSize: (width, height) => setBounds({ width, height }),
      setContentSize: (width, height) => setBounds({ width, height }),
      isMaximized: () => isMaximized,
      maximize: () => setMaximized(true),
      unmaximize: () => setMaximized(false),
      isFullScreen: () => isFullScreen,
      setFullScreen(value) {
        if (isFullScreen === value) return;
        isFullScreen = value;
        layOut(value ? "enter-full-screen" : "leave-full-screen");
      },
    } satisfies Partial<BrowserWindow>,
  };
}
