/*
 * Connects the app's sign-in channels to one session. Reading the state and signing in pass
 * through a wrapper that turns a thrown error into a result and logs it if nobody has yet; the
 * other channels call the session directly.
 */
import { fieldsOf } from "@ombrelay/foundation/values/plain-object";
import type { BrivaneAuthState, SignInChannels } from "@ombrelay/types/desktop/sign-in";
import type { Handlers } from "../bridge/handlers.ts";
import type { Log } from "./errors.ts";
import type { BrivaneAuthSession } from "./session.ts";
import { toTaggedResult } from "./tagged-result.ts";

type Needs = { session: BrivaneAuthSession; log?: Log };

export function createSignInChannels({
  session,
  log = console,
}: Needs): Handlers<SignInChannels, unknown> {
  // The text in `doing` serves only the log line, as in "sign-in failed: ...". The caller gets the
  // failure as a result either way.
  async function invokeBrivaneAuth(doing: string, call: () => Promise<BrivaneAuthState>) {
    const result = await toTaggedResult(["kind", "host"], call);
    // A failure with a kind was logged where it arose.
    if (!result.ok && !result.error.kind) {
      log.warn(`[brivane-auth] ${doing} failed: ${result.error.message}`);
    }
    return result;
  }

  // Session methods are handed over as bare functions, so they must work without `this`.
  return {
    "ombrelay:brivane-auth:getState": () =>
      invokeBrivaneAuth("reading the sign-in", session.getState),
    "ombrelay:brivane-auth:signIn": (_event, language, options) =>
      invokeBrivaneAuth("sign-in", () =>
        session.signIn({ language, create: fieldsOf(options)["create"] === true }),
      ),
    "ombrelay:brivane-auth:cancelSignIn": session.cancelSignIn,
    "ombrelay:brivane-auth:openBrowserAgain": session.openBrowserAgain,
    "ombrelay:brivane-auth:copySignInLink": session.copySignInLink,
    "ombrelay:brivane-auth:signOut": session.signOut,
  };
}
