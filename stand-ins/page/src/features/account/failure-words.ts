/*
 * Turns a failed sign-in or network call into a failure whose message the page can show. The kind
 * is looked up in a fixed table of sentences, the host is filled in, and both are laid over what
 * toFailure makes of the error. A kind without a sentence keeps the message from toFailure.
 */
import type { SignInFailureKind } from "@ombrelay/types/desktop/sign-in";
import { toFailure } from "../../clients/failure.ts";

const SENTENCES: Record<SignInFailureKind | "auth-after-refresh", string> = {
  "port-busy": "Another program is using the port that sign-in needs. Close it and try again.",
  "timed-out": "The sign-in wasn't finished in time. Try again.",
  "no-keyring": "No keyring answers, so a sign-in can't be kept. Install or unlock one.",
  "no-keychain": "The keychain isn't available, so a sign-in can't be kept.",
  "no-secure-storage":
    "This computer's secure storage isn't available, so a sign-in can't be kept.",
  "keyring-not-used":
    "Your keyring isn't in use. Start the app with --password-store=gnome-libsecret.",
  "keychain-denied": "The app wasn't allowed to use the keychain. Restart it and allow that.",
  "name-lookup": "The name HOST couldn't be looked up. Check your connection.",
  connection: "HOST couldn't be reached. Check your connection.",
  certificate: "The certificate of HOST isn't trusted on this computer.",
  proxy: "Your proxy didn't let the app through to HOST.",
  "server-answer": "Something else answered in place of HOST, perhaps a network's sign-in page.",
  "auth-after-refresh": "Your sign-in was refused. Sign out and sign in again.",
};

type Kinded = { kind?: string; host?: string; network?: { kind: string; host: string } };

/** The failure in the page's own words, where it has some for its kind. */
export function worded(error: unknown) {
  // A nested network failure wins over the error's own fields. The defaults cover missing fields.
  const { kind = "", host = "" } = (error as Kinded).network ?? (error as Kinded);
  // The replacement is a function so that a "$" in the host is taken literally. An unlisted kind
  // gives undefined here.
  const sentence = SENTENCES[kind as keyof typeof SENTENCES]?.replace("HOST", () => host);
  // Object.assign skips an undefined sentence, so the message stays; kind is set either way,
  // perhaps to "".
  return Object.assign(toFailure(error), sentence && { message: sentence }, { kind });
}
