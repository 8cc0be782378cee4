// One browser tab: its address bar, and the box for its page.
import "./browser.css";
import {
  BROWSER_DEFAULT_URL,
  type PanelTab as BrowserTab,
  type TabFailureReason,
} from "@ombrelay/types/desktop/browser";
import ArrowLeft from "lucide-react/icons/arrow-left";
import ArrowRight from "lucide-react/icons/arrow-right";
import RotateCw from "lucide-react/icons/rotate-cw";
import X from "lucide-react/icons/x";
import { useEffect, useState } from "react";
import { useApp } from "../../app/context.ts";
import type { PanelTab } from "../../app/panel.ts";
import { Button, IconButton } from "../../ui/button.tsx";
import { Empty } from "../../ui/layout.tsx";
import { NativeView } from "../../ui/native-view.tsx";

/**
 * The Record type demands a sentence for each reason, so a reason added to the type fails to
 * compile until it has one here.
 */
const WHY_NO_PAGE: Record<TabFailureReason, string> = {
  address_not_found: "No site was found at this address.",
  connection_refused: "The site refused the connection.",
  offline: "This computer is offline.",
  timed_out: "The site took too long to answer.",
  certificate: "The site's security certificate isn't trusted.",
  load_failed: "The page couldn't be loaded.",
  crashed: "The page crashed.",
};

/**
 * React draws the bar and the messages, while the shell shows the page itself within the bounds
 * that NativeView passes on. Each call carries this tab's id, since several tabs share the one
 * bridge. The page is shown only while the tab is in front and no other window has it.
 */
export function TabView({ tab: { id, data }, shown }: { tab: PanelTab; shown: boolean }) {
  const { bridge, notices } = useApp();
  const { browser } = bridge;
  // `mirror` in tabs.ts stores the shell's tab object as `data`, and this cast relies on that.
  const tab = data as BrowserTab;
  // Set when the shell says that another window now shows this tab. Only the "Show it here" button
  // resets it, so two windows don't keep taking the page from each other.
  const [isElsewhere, setElsewhere] = useState(false);
  // One element for two places: the bar above a page that hangs, and the box of a page that
  // failed.
  const reload = <Button onClick={() => browser.reload(id)}>Reload</Button>;

  useEffect(
    () => browser.onShownElsewhere((lost) => lost === id && setElsewhere(true)),
    [browser, id],
  );
  // Makes the shell's selected tab follow the panel's. The check is needed because the view can be
  // mounted with `shown` false, and would then select a tab that isn't in front.
  useEffect(() => {
    if (shown) browser.selectTab(id).catch(notices.fail);
  }, [browser, notices, id, shown]);

  // Being shown elsewhere comes before a failure in the choice of what fills the box. A tab with a
  // `reason` gives null as its still picture, because the box then holds the sentence for that
  // reason.
  return (
    <div className="browser-tab">
      <AddressBar tab={tab} />
      {tab.status === "unresponsive" && (
        <div className="browser-bar line" role="alert">
          <span className="grow">The page isn't responding.</span>
          {reload}
        </div>
      )}
      <NativeView
        shown={shown && !isElsewhere}
        show={(bounds) => browser.show(bounds, id)}
        resize={(bounds) => browser.setBounds(bounds, id)}
        hide={() => browser.hide(id)}
        still={async () => (tab.reason ? null : browser.still(id))}
      >
        {isElsewhere ? (
          <Empty>
            This tab is shown in another window.
            <Button onClick={() => setElsewhere(false)}>Show it here</Button>
          </Empty>
        ) : (
          tab.reason && (
            <Empty>
              {WHY_NO_PAGE[tab.reason]}
              {reload}
            </Empty>
          )
        )}
      </NativeView>
    </div>
  );
}

/**
 * The buttons only send requests to the shell. The new address, the loading status and whether
 * Back and Forward are possible return through the `tab` prop.
 */
function AddressBar({ tab: { id, url, status, canGoBack, canGoForward } }: { tab: BrowserTab }) {
  const { bridge, notices } = useApp();
  const { browser } = bridge;
  /** What the member is typing, which a page that moves on must not replace. */
  const [typed, setTyped] = useState<string>();

  // An undefined `typed` means that the field follows `url`. An emptied field is different: `??`
  // keeps the empty text, so the old address doesn't jump back while the member types. The default
  // page shows as an empty field, and leaving the field drops what wasn't submitted.
  return (
    <form
      className="browser-bar line"
      onSubmit={(event) => {
        // Without this, the browser's own handling of the form would load the app's page anew.
        event.preventDefault();
        // Enter with nothing typed goes to the present address again.
        browser.navigate(typed ?? url, id).catch(notices.fail);
        // Lets the field follow the page once more, also when a site redirects to another address.
        setTyped(undefined);
      }}
    >
      <IconButton
        icon={ArrowLeft}
        label="Back"
        disabled={!canGoBack}
        onClick={() => browser.back(id)}
      />
      <IconButton
        icon={ArrowRight}
        label="Forward"
        disabled={!canGoForward}
        onClick={() => browser.forward(id)}
      />
      {status === "loading" ? (
        <IconButton icon={X} label="Stop loading" onClick={() => browser.stop(id)} />
      ) : (
        <IconButton icon={RotateCw} label="Reload page" onClick={() => browser.reload(id)} />
      )}
      <input
        className="grow"
        aria-label="Address"
        placeholder="Search or type an address"
        spellCheck={false}
        value={typed ?? (url === BROWSER_DEFAULT_URL ? "" : url)}
        onChange={({ target }) => setTyped(target.value)}
        onFocus={({ target }) => target.select()}
        onBlur={() => setTyped(undefined)}
      />
    </form>
  );
}
