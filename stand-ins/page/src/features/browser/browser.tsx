// The built-in browser: its tabs in the side panel, a site's questions, and the member's switch.
import { BROWSER_DEFAULT_URL, ENGLISH_PANEL_TEXT } from "@ombrelay/types/desktop/browser";
import Globe from "lucide-react/icons/globe";
import { flushSync } from "react-dom";
import type { App } from "../../app/app.ts";
import type { Feature } from "../../app/feature.ts";
import { createSavedStore, useStore } from "../../app/store.ts";
import { Switch } from "../../ui/button.tsx";
import { Row, Rows, Section } from "../../ui/layout.tsx";
import { useMessageMenu } from "./message-menu.ts";
import { useSiteQuestions } from "./site-questions.tsx";
import { TabView } from "./tab-view.tsx";
import { BROWSER_TAB, useBrowserTabs, useScreenReport } from "./tabs.ts";

/**
 * BrowserSettings writes this store and `start` sends its value to the shell, so the switch itself
 * needs no call to the bridge.
 */
const agentMayBrowse = createSavedStore("browser-switched-on", true);

export const browser: Feature = {
  start({ bridge, notices }) {
    // Reads the store when it is called, so the same function serves the first send and each later
    // change.
    const sendSwitch = () =>
      bridge.invokeDesktop("__setBrowserSwitchedOn", agentMayBrowse.get()).catch(notices.fail);
    // Sent once at the start, so the shell learns the saved choice without waiting for the member
    // to touch the switch.
    void sendSwitch();
    agentMayBrowse.subscribe(sendSwitch);
    bridge.browser.setText(ENGLISH_PANEL_TEXT).catch(notices.fail);
    bridge.browser.onLinkCopied(() => notices.tell("Link copied"));
  },
  duties: [useBrowserTabs, useScreenReport, useSiteQuestions, useMessageMenu],
  panelTabs: [
    {
      kind: BROWSER_TAB,
      icon: Globe,
      View: TabView,
      offer: { title: "Browser", open: openTab },
      onClose: (tab, { bridge }) => bridge.browser.closeTab(tab.id),
      // The last argument is true for a press of the right mouse button and false for a menu that
      // was opened another way, such as from the keyboard.
      onMenu(tab, { bridge, place, notices }, event) {
        event.preventDefault();
        const point = { x: event.clientX, y: event.clientY };
        bridge.browser
          .showTabContextMenu(tab.id, point, place.get().chatId, event.button === 2)
          .catch(notices.fail);
      },
    },
  ],
  actions: [{ id: "new-browser-tab", title: "New browser tab", icon: Globe, run: openTab }],
  settingsSections: [{ id: "browser", title: "Browser", icon: Globe, View: BrowserSettings }],
};

/**
 * Serves both the panel's offer and the "New browser tab" action. Nothing here puts the tab into
 * the panel: `mirror` in tabs.ts does that from the state that the shell reports.
 */
async function openTab({ bridge, panel, place }: App) {
  // The new-tab page of a run from sources is an address that doesn't exist.
  const { tabId } = await bridge.browser.createTab(BROWSER_DEFAULT_URL, place.get().chatId);
  // React must have drawn the selected tab before the next line searches the page. Without
  // flushSync the query could still find the tab that was in front before, or none.
  flushSync(() => panel.select(tabId));
  document.querySelector<HTMLElement>(".tab-view:not([hidden]) .browser-bar input")?.focus();
}

function BrowserSettings() {
  const title = "Let the agent use the browser";
  return (
    <Section title="Browser">
      <Rows>
        <Row title={title} description="Your own tabs work either way.">
          <Switch label={title} checked={useStore(agentMayBrowse)} onChange={agentMayBrowse.set} />
        </Row>
      </Rows>
    </Section>
  );
}
