// One published artifact: the box of its native view, and what the member can do when it misbehaves.
import type { RefusedPopup } from "@ombrelay/types/desktop/artifact-views";
import ExternalLink from "lucide-react/icons/external-link";
import Globe from "lucide-react/icons/globe";
import Keyboard from "lucide-react/icons/keyboard";
import RotateCw from "lucide-react/icons/rotate-cw";
import { useEffect, useEffectEvent, useState } from "react";
import { useApp } from "../../app/context.ts";
import type { PanelTab } from "../../app/panel.ts";
import { unwrap } from "../../clients/failure.ts";
import { Button, IconButton } from "../../ui/button.tsx";
import { Empty } from "../../ui/layout.tsx";
import { NativeView } from "../../ui/native-view.tsx";
import { artifactOf } from "./open-tab.ts";

/**
 * Shared by two codes below, which mean the same to the member.
 */
const SERVER_DOWN = "The server is not responding right now.";

/** Why no page is shown: the shell's codes, and the tab's own. */
const WORDS: Record<string, string> = {
  stopped: "The page was stopped.",
  console_unconfigured: "No console address is set.",
  console_entry_refused: "The console did not let the app in.",
  session_ended: "Your session at the console has ended.",
  not_signed_in: "Sign in to open this page.",
  missing_org: "Choose an organisation to open this page.",
  vantor_unavailable: SERVER_DOWN,
  brivane_unavailable: SERVER_DOWN,
};

/**
 * The phase decides what is on screen: the native view is shown in "ready" alone, and
 * InPlaceOfPage fills the box in the other phases. Answers to open and events from the shell both
 * set it.
 */
export function ArtifactTab({ tab, shown }: { tab: PanelTab; shown: boolean }) {
  const { publishedArtifacts: views, vantor } = useApp().bridge;
  const link = artifactOf(tab);
  const { id } = link;
  /** "opening", "ready", "stuck", or a key of `WORDS`. */
  const [phase, setPhase] = useState("opening");
  // Set while the page has a refused pop-up that the member hasn't dealt with.
  const [popup, setPopup] = useState<RefusedPopup>();

  // A refusal's code becomes the phase itself, so "missing_org" leads to "Choose an organisation
  // to open this page." On success the pop-up is set even when there is none, which clears an
  // older one.
  async function open(refresh = false) {
    setPhase("opening");
    const answer = await views.open({ ...link, refresh });
    if (!answer.ok) return setPhase(answer.code);
    setPopup(answer.popupRefused);
    setPhase(answer.unresponsive ? "stuck" : "ready");
  }
  // An effect event sees the current shown and phase without making them dependencies; otherwise
  // each change of phase would open the page again. A stopped page isn't reopened by showing the
  // tab or by an expiry, but by the member's own buttons.
  const openInFront = useEffectEvent(() => shown && phase !== "stopped" && void open());
  // Runs on mount and when shown changes. A page in a hidden tab waits until the tab comes to the
  // front.
  useEffect(() => void (shown && openInFront()), [shown]);
  useEffect(
    () =>
      views.onState((change) => {
        // The shell reports on all artifacts through one channel, and other tabs' changes must not
        // alter this one.
        if (change.id !== id) return;
        // An expired page is reopened at once if its tab is shown, and otherwise the next time it
        // is.
        if (change.state === "popup-refused") setPopup(change);
        else if (change.state === "expired") openInFront();
        else setPhase(change.state === "unresponsive" ? "stuck" : "ready");
      }),
    [views, id],
  );

  // The pop-up bar goes away after the shell has answered. If the call rejects, the bar stays and
  // the member can try again.
  const settle = (answer: Promise<unknown>) => answer.then(() => setPopup(undefined));
  // Passing through settle also drops a pending pop-up, which has no page to belong to after the
  // stop. The phase changes last, when the shell has stopped the view.
  const stop = () => settle(views.stop(id)).then(() => setPhase("stopped"));
  const openInBrowser = () =>
    vantor.openConsole({ destination: "artifact", artifactId: id }).then(unwrap);

  // The native view is hidden outside "ready", as it would otherwise compete with the text and
  // buttons given as children.
  return (
    <>
      <div className="artifact-bar line">
        <span className="grow soft small">Published page</span>
        <IconButton icon={Keyboard} label="Go into the page" onClick={() => views.focus(id)} />
        <IconButton icon={RotateCw} label="Load again" onClick={() => open(true)} />
        <IconButton icon={ExternalLink} label="Open in browser" onClick={openInBrowser} />
      </div>
      {popup && (
        <section className="artifact-bar line" aria-label="Refused pop-up">
          <span className="grow">The page wants to open {popup.host ?? "a mail address"}.</span>
          <Button onClick={() => settle(views.openRefusedPopup(id))}>Open</Button>
          <Button onClick={() => settle(views.dismissRefusedPopup(id))}>Dismiss</Button>
        </section>
      )}
      <NativeView
        shown={shown && phase === "ready"}
        show={(bounds) => views.show(id, bounds)}
        resize={(bounds) => views.setBounds(bounds, id)}
        hide={() => views.hide(id)}
        still={() => views.still(id)}
      >
        <InPlaceOfPage phase={phase} stop={stop} retry={() => open()} />
      </NativeView>
    </>
  );
}

/**
 * Phases with a screen of their own are handled first. What remains is "stopped" or a code from
 * the shell, and a code that WORDS lacks gets the general sentence.
 */
function InPlaceOfPage(props: { phase: string; stop(): unknown; retry(): unknown }) {
  const { phase, stop, retry } = props;
  if (phase === "ready") return null;
  if (phase === "opening") return <Empty>Opening…</Empty>;
  return phase === "stuck" ? (
    <Empty icon={Globe}>
      This page is not responding.
      <Button onClick={stop}>Stop the page</Button>
    </Empty>
  ) : (
    <Empty icon={Globe}>
      {WORDS[phase] ?? "The page could not be opened."}
      <Button onClick={retry}>Try again</Button>
    </Empty>
  );
}
