// Native views, and windows that hold them, without a desktop runtime.
import type { Rectangle, WebContents } from "electron";
import { fakeWindow } from "./fake-windows.ts";

export type FakeView = ReturnType<typeof fakeView>;

export function fakeView() {
  // Only the contents of this window are used; the window itself just supplies the `destroy` that
  // marks them as gone.
  const { webContents, page, pushes, destroy } = fakeWindow();
  const contents = Object.assign(webContents, {
    // The contents go only after the running code has finished, so a listener added right after
    // `close()` still hears "destroyed".
    close: () => queueMicrotask(destroy),
    focus() {},
    reload() {},
    getTitle: () => "",
    getZoomFactor: () => 1,
    getZoomLevel: () => 0,
    isLoading: () => false,
    isCrashed: () => false,
    isWaitingForResponse: () => false,
    navigationHistory: { canGoBack: () => false, canGoForward: () => false },
  });
  const view = {
    webContents: contents as typeof contents & WebContents,
    page,
    pushes,
    bounds: undefined as Rectangle | undefined,
    // Kept on the view for tests to read; undefined means that it was never laid out.
    setBounds: (bounds: Rectangle) => void (view.bounds = bounds),
    setVisible() {},
    setBackgroundColor() {},
  };
  return view;
}

export function fakeHost(zoom = 1) {
  // One array serves both the window and its content view, so a test sees added and removed views
  // on either, in the order they were added.
  const children: unknown[] = [];
  const window = Object.assign(fakeWindow(), {
    children,
    isVisible: () => true,
    getContentBounds: () => ({ width: 1000, height: 700 }),
    contentView: {
      children,
      addChildView: (view: unknown) => children.push(view),
      removeChildView: (view: unknown) => children.splice(children.indexOf(view), 1),
    },
  });
  Object.assign(window.webContents, { getZoomFactor: () => zoom, focus() {} });
  return window;
}
