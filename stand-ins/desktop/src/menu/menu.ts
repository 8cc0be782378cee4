// The application menu. The viewer draws it, and the control reads and clicks it.
import type { Menu, MenuItem, MenuItemConstructorOptions } from "electron";
import { callSafely } from "../api/events.ts";
import { apiClass, apiEmitter, apiObject, lacking } from "../api/objects.ts";
import type { KeyPress } from "../contents/reports.ts";
import type { Context } from "../context.ts";
import type { MenuEntry } from "../remote/messages.ts";
import type { Windows } from "../windows/windows.ts";
import { matchesAccelerator } from "./accelerators.ts";
import { ROLES } from "./roles.ts";

/**
 * Builds menus from templates and keeps the one application menu that the app has set. `build` and
 * `createItem` call each other, so nested templates become nested menus. The viewer and the
 * control get plain entries of that menu. Clicks by label and shortcuts both end in the item's own
 * `click`, which runs the role's action or the app's handler and then reports the change.
 */
type Template = (MenuItemConstructorOptions | MenuItem)[];
export type Menus = ReturnType<typeof createMenus>;

export function createMenus({ app, shown, changed }: Context, windows: Windows) {
  let applicationMenu: Menu | null = null;

  function createItem(options: MenuItemConstructorOptions): MenuItem {
    // `ROLES` has lowercase keys, so "selectAll" finds `selectall`. The item keeps the lowercase
    // name, which `pressShortcut` looks up again.
    const roleName = options.role?.toLowerCase();
    const role = roleName ? ROLES[roleName] : undefined;
    if (roleName && !role) throw lacking(`the menu role "${options.role}"`);
    if (!role && options.label === undefined && options.type !== "separator") {
      throw new TypeError(
        "Invalid template for MenuItem: must have at least one of label, role or type",
      );
    }
    // An array is a template and gets built here; a finished menu is used as it is.
    const submenu = Array.isArray(options.submenu) ? build(options.submenu) : options.submenu;
    const item: MenuItem = apiObject<MenuItem>("MenuItem", {
      id: options.id,
      label: options.label ?? role?.label ?? "",
      role: roleName as MenuItem["role"],
      type: options.type ?? (submenu ? "submenu" : "normal"),
      accelerator: options.accelerator ?? role?.accelerator,
      enabled: options.enabled ?? true,
      visible: options.visible ?? true,
      checked: options.checked ?? false,
      submenu,
      click() {
        // The target is looked up at the click, since the focus may have moved since the menu was
        // built.
        const focused = windows.focused();
        const target = { app, window: focused?.window, contents: focused?.keyboardPage.contents };
        // The mark flips before the handler runs, so the handler reads the new state.
        if (item.type === "checkbox") item.checked = !item.checked;
        if (role?.run) role.run(target);
        else if (role) shown.noteCall("menu role", options.role);
        else options.click?.(item, windows.BrowserWindow.getFocusedWindow() ?? undefined, {});
        changed();
      },
    });
    return item;
  }

  function build(template: Template = []): Menu {
    const items = template.map((entry) =>
      entry instanceof MenuItemClass ? entry : createItem(entry as MenuItemConstructorOptions),
    );
    const menu: Menu = apiEmitter<Menu>("Menu", {
      items,
      append: (item) => void items.push(item),
      // Searches submenus as well; of items with the same id, the first one from the top wins.
      getMenuItemById: (id) => everyItem(menu).find((item) => item.id === id) ?? null,
    });
    return menu;
  }

  // `build` uses this constant above its declaration, which works because it is first called after
  // `createMenus` has got this far.
  const MenuItemClass = apiClass<typeof Electron.MenuItem>("MenuItem", createItem);

  return {
    MenuItem: MenuItemClass,
    Menu: apiClass<typeof Electron.Menu>("Menu", () => build(), {
      buildFromTemplate: build,
      getApplicationMenu: () => applicationMenu,
      setApplicationMenu(menu) {
        applicationMenu = menu;
        changed();
      },
    }),
    entries: () => entriesOf(applicationMenu),
    /** Clicks the item that these labels lead to. */
    click(labels: string[]) {
      // For "File", "Quit", the first round searches the application menu and the second the
      // submenu of File. A hidden or disabled item on the way ends the search with an error.
      let item: MenuItem | undefined;
      for (const label of labels) {
        const items: MenuItem[] = shownItems(item ? item.submenu : applicationMenu);
        item = items.find((candidate) => candidate.label === label);
        if (!item?.enabled) throw new Error(`The menu offers no "${labels.join(" > ")}".`);
      }
      callSafely(() => item?.click());
    },
    pressShortcut(press: KeyPress) {
      // Editing roles are passed over because the page handles those keys itself, and a paste
      // would otherwise happen twice. Hidden items still match, unlike in `click`. When two items
      // share a shortcut, the first is clicked; without a match nothing happens.
      const item = everyItem(applicationMenu).find(
        ({ accelerator, enabled, role = "" }) =>
          enabled &&
          accelerator &&
          !ROLES[role]?.isEditing &&
          matchesAccelerator(accelerator, press),
      );
      callSafely(() => item?.click());
    },
  };
}

const everyItem = (menu?: Menu | null): MenuItem[] =>
  menu?.items.flatMap((item) => [item, ...everyItem(item.submenu)]) ?? [];

/** Leaves out hidden items, and separators at either end or next to another. */
function shownItems(menu?: Menu | null): MenuItem[] {
  const items = menu?.items.filter((item) => item.visible) ?? [];
  const isEntry = (item?: MenuItem) => item !== undefined && item.type !== "separator";
  // With separators as "-", the items -, A, -, -, B, - become A, -, B: a separator stays if an
  // entry follows directly and some entry came before. Hidden items are gone by then, so
  // separators around them merge too.
  return items.filter(
    (item, at) => isEntry(item) || (isEntry(items[at + 1]) && items.slice(0, at).some(isEntry)),
  );
}

const entriesOf = (menu?: Menu | null): MenuEntry[] =>
  shownItems(menu).map(({ label, type, enabled, checked, role, accelerator, submenu }) => ({
    label,
    type,
    enabled,
    checked,
    role,
    accelerator: accelerator ?? undefined,
    submenu: submenu && entriesOf(submenu),
  }));
