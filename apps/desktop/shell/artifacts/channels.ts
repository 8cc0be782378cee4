// The views' channels. They serve app windows only, and return a refusal instead of throwing.
import { nonBlank, textOf } from "@ombrelay/foundation/values/texts";
import type { ArtifactViewChannels } from "@ombrelay/types/desktop/artifact-views";
import type { Handlers, RequestEvent } from "../bridge/handlers.ts";
import { wholeBox } from "../windows/native-views.ts";
import type { ArtifactViews } from "./views.ts";

type Needs = {
  views: ArtifactViews;
  /** Null for any sender but an app window. */
  senderWindowName(event: RequestEvent): string | null;
};

/**
 * A sender is looked up again on each call, so a window's standing is judged when the request
 * arrives, not when the channels are made.
 */
export function createArtifactViewChannels(needs: Needs): Handlers<ArtifactViewChannels> {
  const { views, senderWindowName } = needs;

  // Fits the channels whose one argument is an id. They ask for an app window and a string, but
  // not for `mayPlace`, so they also work on a view that lies in another window. `act` is handed
  // over bare, without its object, so the functions passed in must not depend on `this`.
  const withId =
    <Result>(act: (id: string) => Result, refusal: Awaited<Result>) =>
    (event: RequestEvent, id: unknown) =>
      senderWindowName(event) && typeof id === "string" ? act(id) : refusal;

  /** A view that another app window has shown since is no longer the sender's to move or end. */
  function mayPlace(event: RequestEvent, id: string | undefined) {
    const sender = senderWindowName(event);
    return sender !== null && !views.isTakenFrom(sender, id);
  }

  return {
    "ombrelay:published-artifact:open": (event, input) =>
      senderWindowName(event) ? views.open(input) : { ok: false, code: "forbidden" },

    "ombrelay:published-artifact:show"(event, id, bounds, keepOthers, windowName) {
      const [sender, box] = [senderWindowName(event), wholeBox(bounds)];
      if (!sender || !box || typeof id !== "string") return false;
      // A window may name another one, such as a pane window, to hold the view; a blank name means
      // the sender's own.
      return views.show(id, box, keepOthers === true, nonBlank(windowName) ?? sender);
    },
    "ombrelay:published-artifact:hide"(event, id) {
      // Without a string id the request means all the views, and then there is no single view to
      // ask `mayPlace` about.
      if (typeof id !== "string") return void (senderWindowName(event) && views.hideAll());
      if (mayPlace(event, id)) views.hide(id);
    },
    "ombrelay:published-artifact:bounds"(event, bounds, id) {
      const box = wholeBox(bounds);
      // The id may be left out here, unlike for closing, which does nothing without a string.
      if (box && mayPlace(event, textOf(id))) views.setBounds(box, textOf(id));
    },
    "ombrelay:published-artifact:close"(event, id) {
      if (typeof id === "string" && mayPlace(event, id)) views.close(id);
    },

    "ombrelay:published-artifact:still": withId(views.still, null),
    "ombrelay:published-artifact:focus": withId(views.focus, false),
    "ombrelay:published-artifact:stop": withId(views.stop, false),
    "ombrelay:published-artifact:open-refused-popup": withId(views.openRefusedPopup, false),
    "ombrelay:published-artifact:dismiss-refused-popup": withId(views.dismissRefusedPopup, false),
  };
}
