import type { BrivaneAuthSession } from "./session.ts";

/** `hasLapsed` says that the sign-in ended by itself, so that the member may not know of it. */
export type Leaving = { hasLapsed: boolean };

/**
 * Calls the listener whenever what the app holds for a member must go: at a sign-out, a refused
 * refresh or a discarded sign-in, and when another member signs in over the first. It may be called
 * more than once for one leaving. Returns a function that unsubscribes.
 */
export function onMemberLeft(
  session: Pick<BrivaneAuthSession, "subscribe">,
  listener: (leaving: Leaving) => void,
) {
  let member: string | undefined;
  // An attempt begins with a push, so the former member is known before the next one arrives.
  return session.subscribe(({ status, user, notice }) => {
    // A sign-in that is discarded during an attempt shows only by its notice.
    const hasEnded = status === "signed_out" || notice !== undefined;
    const hasLeft = hasEnded || (member !== undefined && member !== user?.sub);
    member = user?.sub;
    if (hasLeft) listener({ hasLapsed: notice !== undefined });
  });
}
