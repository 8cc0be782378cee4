// Views are only records: bounds, order and visibility. The viewer stacks their pages' pictures.
import type { Rectangle, View, WebContentsView } from "electron";
import { raise } from "../api/events.ts";
import { addMembers, apiClass, apiEmitter } from "../api/objects.ts";
import type { Page } from "../contents/page.ts";
import type { Pages } from "../contents/pages.ts";
import { type Context, requireReady } from "../context.ts";

/**
 * Keeps a tree of views, some with a page, and flattens it into a list of pages with their bounds.
 * Each view holds its own bounds, children and visibility; two shared maps know a view's parent
 * and its page. Changes to these call context.changed, and placedIn reads the tree afresh each
 * time.
 */
export type PlacedPage = { page: Page; bounds: Rectangle };
export type Views = ReturnType<typeof createViews>;

export function createViews(context: Context, pages: Pages) {
  const parents = new WeakMap<View, View>();
  const pageOf = new WeakMap<View, Page>();

  function createView(name = "View", page?: Page): View {
    let bounds: Rectangle = { x: 0, y: 0, width: 0, height: 0 };
    let children: View[] = [];
    let isVisible = true;

    const view = apiEmitter<View>(name, {
      get children() {
        return [...children];
      },
      addChildView(child, index) {
        // A view has one parent at most, so it leaves the old one first. That also holds for its
        // present parent: adding a to [a, b, c] again gives [b, c, a], which puts it on top. An
        // index counts after this removal.
        parents.get(child)?.removeChildView(child);
        parents.set(child, view);
        children.splice(index ?? children.length, 0, child);
        context.changed();
      },
      removeChildView(child) {
        // Removing a view from something that isn't its parent must not make it forget its real
        // one.
        if (parents.get(child) === view) parents.delete(child);
        children = children.filter((other) => other !== child);
        context.changed();
      },
      getBounds: () => ({ ...bounds }),
      setBounds({ x, y, width, height }) {
        if (![x, y, width, height].every(Number.isInteger)) {
          throw new TypeError("A view's bounds must be whole numbers.");
        }
        bounds = { x, y, width, height };
        // An empty size hides the view but leaves its page at the last real size.
        if (page && width > 0 && height > 0) page.size = { width, height };
        page?.signals.emit("resized");
        raise(view, "bounds-changed");
        context.changed();
      },
      getVisible: () => isVisible,
      setVisible(visible) {
        isVisible = visible;
        context.changed();
      },
      setBackgroundColor(color) {
        if (!page) return;
        // Alpha comes first in these colours, so "#00ffffff" and "#0fff" are transparent and
        // "#80ffffff" is not.
        page.transparent = /^(#00[\da-f]{6}|#0[\da-f]{3}|transparent)$/i.test(color);
        page.signals.emit("resized");
      },
    });
    if (page) pageOf.set(view, page);
    return view;
  }

  /** The pages below a view, from bottom to top, with their bounds in the window. */
  function placedIn(parent: View, { withHidden = false, x = 0, y = 0 } = {}): PlacedPage[] {
    return parent.children.flatMap((view) => {
      const own = view.getBounds();
      // Bounds are relative to the parent: a view at x 10 within one at x 100 lands at 110.
      const bounds = { ...own, x: own.x + x, y: own.y + y };
      // Returning here also drops everything below a hidden or empty view, whatever the children's
      // own visibility.
      if (!withHidden && !(view.getVisible() && own.width > 0 && own.height > 0)) return [];
      const page = pageOf.get(view);
      const below = placedIn(view, { withHidden, x: bounds.x, y: bounds.y });
      // The view's own page comes before those below it in the tree, so children are stacked above
      // it. A destroyed page drops out, but its view's children stay.
      return page && !page.isDestroyed ? [{ page, bounds }, ...below] : below;
    });
  }

  return {
    createView,
    placedIn,
    View: apiClass<typeof Electron.View>("View", () => createView()),
    WebContentsView: apiClass<typeof Electron.WebContentsView>("WebContentsView", (options) => {
      requireReady(context, "WebContentsView");
      // A known webContents keeps its existing page; otherwise a new one is created.
      const given = options?.webContents && pages.byId(options.webContents.id);
      const page = given ?? pages.create(options?.webPreferences);
      const view = createView("WebContentsView", page) as WebContentsView;
      addMembers(view, { webContents: page.contents });
      return view;
    }),
  };
}
