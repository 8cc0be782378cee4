/*
 * Passes the page's menu requests on to one ApplicationMenu, with their values as they came.
 */
import type { MenuCommands } from "@ombrelay/types/desktop/menu";
import type { Handlers } from "../bridge/handlers.ts";
import type { ApplicationMenu } from "../menus/application-menu.ts";

export const createMenuCommands = (menu: ApplicationMenu): Handlers<MenuCommands> => ({
  __setApplicationMenuVisible: (_event, visible) => menu.setVisible(visible),
  __setApplicationMenuSettingsShown: (_event, shown) => menu.setSettingsShown(shown),
  // The sender goes along here, so the menu can tell which page the state belongs to.
  __setApplicationMenuMacState: ({ sender }, state) => menu.setMacMenuState(sender, state),
  __setApplicationMenuText: (_event, words) => menu.setText(words),
});
