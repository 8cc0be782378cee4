// A site's request for a password or a client certificate becomes a question to the member. Left
// alone, the web view would refuse every sign-in and send the first certificate without asking.
import { fieldsOf } from "@ombrelay/foundation/values/plain-object";
import { textFieldsOf } from "@ombrelay/foundation/values/texts";
import type { SiteQuestion } from "@ombrelay/types/desktop/browser";
import type { Certificate, WebContents } from "electron";
import { sameOrigin } from "./addresses.ts";
import type { BrowserTab } from "./panel/tab.ts";

export const SITE_ASKS_THE_MEMBER =
  "The site asks for a sign-in or a certificate, which the member answers in the app; you are not told the answer. Wait for them, then take a web_snapshot.";

type Open = { page: WebContents; question: SiteQuestion; settle(reply?: unknown): void };

export type SiteQuestions = ReturnType<typeof createSiteQuestions>;

/** `send` gets the list at every change. No reply is kept: it goes to the site at once. */
export function createSiteQuestions({ send }: { send(questions: SiteQuestion[]): void }) {
  let open: Open[] = [];
  let count = 0;
  const waiting = new Set<{ page: WebContents; onAsked(): void }>();

  const list = () => open.map(({ question }) => question);
  const nextId = () => `site_question_${++count}`;

  function ask(page: WebContents, question: SiteQuestion, settle: Open["settle"]) {
    open.push({ page, question, settle });
    send(list());
    for (const waiter of waiting) if (waiter.page === page) waiter.onAsked();
  }

  function end(isMeant: (entry: Open) => boolean, reply?: unknown) {
    const ended = open.filter(isMeant);
    if (ended.length === 0) return;
    open = open.filter((entry) => !isMeant(entry));
    send(list());
    for (const { settle } of ended) settle(reply);
  }

  function watch(page: WebContents, tab: Pick<BrowserTab, "holder" | "popups">) {
    let goingTo = "";
    /** Set by the member's Cancel, so that a page which asks in a loop can't keep them busy. */
    let isDeclined = false;
    const drop = () => end((entry) => entry.page === page);
    const mayAsk = () => !isDeclined && tab.holder !== "nobody";
    function noteReply(given: unknown) {
      isDeclined = !given;
      // The site asks again after a wrong password, and the agent may have left meanwhile.
      if (given && tab.holder === "nobody") tab.holder = "member";
    }
    // The app's own box would lend its trust to a frame or a picture of another site.
    const isOwnSite = (url: string) => sameOrigin(url, page.getURL()) || sameOrigin(url, goingTo);

    // The web view cancels a sign-in that nobody takes.
    page.on("login", (event, { url }, { isProxy, host, port }, signIn) => {
      if (isProxy || !isOwnSite(url) || !mayAsk()) return;
      event.preventDefault();
      ask(page, { id: nextId(), kind: "sign-in", site: `${host}:${port}` }, (reply) => {
        const given = textFieldsOf(reply, "username", "password");
        noteReply(given);
        if (given) signIn(given.username, given.password);
        else signIn();
      });
    });

    page.on("select-client-certificate", (event, address, offered, callback) => {
      event.preventDefault();
      // Its type demands a certificate, but calling it without one is the way to send none.
      const choose = callback as (certificate?: Certificate) => void;
      // The web view may name the site only by host and port.
      const url = address.includes("://") ? address : `https://${address}`;
      if (!isOwnSite(url) || !mayAsk()) return choose();
      const certificates = offered.map(({ fingerprint, subjectName, issuerName }) => {
        return { id: fingerprint, name: subjectName, issuer: issuerName };
      });
      const site = new URL(url).host;
      ask(page, { id: nextId(), kind: "certificate", site, certificates }, (reply) => {
        const chosen = offered.find(
          ({ fingerprint }) => fingerprint === fieldsOf(reply).certificate,
        );
        noteReply(chosen);
        if (chosen) choose(chosen);
        else choose();
      });
    });

    page.on("will-redirect", ({ url, isMainFrame }) => {
      if (isMainFrame) goingTo = url;
    });
    page.on("did-start-navigation", ({ url, isMainFrame, isSameDocument, initiator }) => {
      if (!isMainFrame || isSameDocument) return;
      goingTo = url;
      // A question that its page leaves counts as declined too, or the next would follow at once.
      drop();
      // The member or the agent loads the page, or has just clicked a link in it.
      if (!initiator || tab.popups.isOpen()) isDeclined = false;
    });
    page.once("destroyed", drop);
  }

  return {
    watch,
    list,
    answer: (id: unknown, reply: unknown) => end(({ question }) => question.id === id, reply),
    asks: (page: WebContents) => open.some((entry) => entry.page === page),

    /** True as soon as the tab asks the member, while its load goes on waiting; false once it loaded. */
    untilAsked: (page: WebContents, load: Promise<unknown>) =>
      new Promise<boolean>((resolve, reject) => {
        const waiter = { page, onAsked: () => resolve(true) };
        waiting.add(waiter);
        load.then(() => resolve(false), reject).finally(() => waiting.delete(waiter));
      }),
  };
}
