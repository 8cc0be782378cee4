// A site's requests for a password or a client certificate.
import type { Protocol } from "devtools-protocol";
import type { Certificate } from "electron";
import { raise } from "../api/events.ts";
import type { Browser } from "../chromium/browser.ts";
import { ignoreGone } from "../chromium/connection.ts";
import type { Page } from "../contents/page.ts";
import type { Context } from "../context.ts";
import type { SessionFeature } from "./sessions.ts";

export type OfferedCertificate = Pick<Certificate, "fingerprint" | "subjectName" | "issuerName">;

/**
 * Adds no members to the session. It hooks into the partition's opening instead, so sign-ins are
 * followed before its first page is made.
 */
export function createSignIns(
  { app }: Pick<Context, "app">,
  pageOfFrame: (frameId: string) => Page | undefined,
): SessionFeature {
  // Partitions in memory share the default Chromium, so one browser can come by several times.
  // Without this set, each of them would raise the same login again.
  const followed = new WeakSet<Browser>();

  function ask(browser: Browser, asked: Protocol.Fetch.AuthRequiredEvent) {
    const { requestId, request, authChallenge: challenge } = asked;
    // Only a missing username cancels; an empty string is still sent as a credential.
    const signIn = (username?: string, password?: string) => {
      const response = username === undefined ? "CancelAuth" : "ProvideCredentials";
      const authChallengeResponse = { response, username, password } as const;
      browser
        .send("Fetch.continueWithAuth", { requestId, authChallengeResponse })
        .catch(ignoreGone);
    };
    const contents = pageOfFrame(asked.frameId)?.contents;
    const { hostname: host, port, protocol } = new URL(challenge.origin);
    const details = { url: request.url, isRequestForNavigation: asked.resourceType === "Document" };
    const about = {
      isProxy: challenge.source === "Proxy",
      scheme: challenge.scheme,
      realm: challenge.realm,
      host,
      port: Number(port || (protocol === "https:" ? 443 : 80)),
    };
    // The page's contents are asked first, and the app only if they don't take it. Whoever takes
    // it answers through `signIn`, possibly later. A frame without a known page counts as not
    // taken.
    const isTaken =
      contents &&
      (raise(contents, "login", {}, details, about, signIn) ||
        raise(app, "login", {}, contents, details, about, signIn));
    // The request is paused until it gets an answer, so one that nobody takes is cancelled here.
    if (!isTaken) signIn();
  }

  return (partition) => {
    partition.whenOpened(async ({ browser }) => {
      if (followed.has(browser)) return;
      followed.add(browser);
      // Listening starts before the gate holds sign-ins, so no challenge is missed. The empty
      // patterns hold no ordinary requests.
      browser.events.on("Fetch.authRequired", (asked) => ask(browser, asked));
      await browser.gate.add({ patterns: [], holdsSignIns: true, judge: () => undefined });
    });
    return {};
  };
}

/** Chromium has no event for this. Unless the app takes the request, the first one is sent. */
export const askCertificate = (page: Page, url: string, offered: OfferedCertificate[]) =>
  new Promise<string | null>((resolve) => {
    // Calling this without a certificate, or having none on offer, resolves to null.
    const send = (chosen?: OfferedCertificate) => resolve(chosen?.fingerprint ?? null);
    if (!raise(page.contents, "select-client-certificate", {}, url, offered, send))
      send(offered[0]);
  });
