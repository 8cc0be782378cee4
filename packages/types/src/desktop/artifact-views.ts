// The views of published artifacts and the previews of local pages. No address of the console, entry
// code or cookie crosses these channels.
import type { Bounds, Still } from "./native-views.ts";

/** A pop-up that the page opened by itself. The host is null for a mail address. */
export type RefusedPopup = { host: string | null };

export type ArtifactOpenAnswer =
  { ok: true; unresponsive?: true; popupRefused?: RefusedPopup } | { ok: false; code: string };

export type ArtifactViewState =
  | { id: string; state: "unresponsive" | "responsive" | "expired" }
  | ({ id: string; state: "popup-refused" } & RefusedPopup);

export type ArtifactViewChannels = {
  /** Gets the view ready without showing it. */
  "ombrelay:published-artifact:open"(input: {
    id: string;
    name?: string | null;
    refresh?: boolean;
  }): ArtifactOpenAnswer;
  "ombrelay:published-artifact:show"(
    id: string,
    bounds: Bounds,
    keepOthers?: boolean,
    windowName?: string,
  ): boolean;
  /** Without an id, every view. */
  "ombrelay:published-artifact:hide"(id?: string): void;
  /** Without an id, the view shown last. */
  "ombrelay:published-artifact:bounds"(bounds: Bounds, id?: string): void;
  "ombrelay:published-artifact:still"(id: string): Still | null;
  "ombrelay:published-artifact:focus"(id: string): boolean;
  "ombrelay:published-artifact:close"(id: string): void;
  /** Ends the view and its process at once. */
  "ombrelay:published-artifact:stop"(id: string): boolean;
  "ombrelay:published-artifact:open-refused-popup"(id: string): boolean;
  "ombrelay:published-artifact:dismiss-refused-popup"(id: string): boolean;
};

export type ArtifactViewPushes = {
  "ombrelay:published-artifact:state": ArtifactViewState;
  /** Escape gave the keyboard back to the window's page. */
  "ombrelay:published-artifact:focus-returned": { id: string };
  "ombrelay:published-artifact:open-requested": { id: string; name: string | null };
};

export type PreviewChannels = {
  /** The address to frame, sandboxed to scripts only; null for a page over 64 MiB. */
  "ombrelay:preview:register"(html: string): string | null;
  /** The id is the host of the preview's address. */
  "ombrelay:preview:revoke"(id: string): void;
};
