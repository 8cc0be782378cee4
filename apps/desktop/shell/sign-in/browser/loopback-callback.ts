// The listener that the browser brings one sign-in's authorization code to (RFC 8252).
import type { ServerResponse } from "node:http";
import { DEFAULT_BRAND_NAME } from "@ombrelay/foundation/build/display-name";
import { messageOf } from "@ombrelay/foundation/values/errors";
import { BRIVANE_OIDC_REDIRECT_PATH } from "../config.ts";
import { BrivaneSignInError, type Log } from "../errors.ts";
import { type AnswerPage, callbackPage } from "./answer-pages.ts";
import { listenOnLoopback, PAGE_HEADERS } from "./loopback-server.ts";

const SIGN_IN_TIMEOUT_MS = 5 * 60_000;
/** A slow browser may open the address twice; its second tab should get a page, not an error. */
const ANSWER_LINGER_MS = 60_000;
const OPEN_PATH = `${BRIVANE_OIDC_REDIRECT_PATH}/open`;

type Options = {
  port: number;
  /** The port that the redirect address names; the one listened on when 0 or absent. */
  redirectPort?: number;
  state: string;
  timeoutMs?: number | undefined;
  lingerMs?: number;
  language?: unknown;
  appName?: string | undefined;
  /** The app's own link, for the page's button. */
  returnUrl?: string | undefined;
  /** The button asks this listener instead, for an app whose link scheme is not registered. */
  openHere?: boolean | undefined;
  /** Brings the app forward. */
  onSignedIn?: (() => unknown) | undefined;
  log?: Log;
};

export type LoopbackCallback = {
  redirectUri: string;
  code: Promise<string>;
  /** Ends the wait and frees the port. */
  cancel(): void;
  close(): void;
};

export async function startLoopbackCallback(options: Options): Promise<LoopbackCallback> {
  const { timeoutMs = SIGN_IN_TIMEOUT_MS, lingerMs = ANSWER_LINGER_MS, log = console } = options;
  const { appName = DEFAULT_BRAND_NAME, openHere } = options;
  const code = Promise.withResolvers<string>();
  code.promise.catch(() => {}); // An abandoned attempt has nobody waiting for it.
  let ended: "with-code" | "without-code" | undefined;
  let hasLoggedStray = false;

  function end(outcome: string | Error, { linger }: { linger: boolean }) {
    if (ended) return;
    ended = typeof outcome === "string" ? "with-code" : "without-code";
    clearTimeout(waiting);
    server.unref();
    if (linger) setTimeout(server.close, lingerMs).unref();
    else server.close();
    if (typeof outcome === "string") code.resolve(outcome);
    else code.reject(outcome);
  }

  async function bringForward() {
    try {
      await options.onSignedIn?.();
    } catch (error) {
      log.warn(`[brivane-auth] could not bring the app forward after sign-in: ${messageOf(error)}`);
    }
  }

  function sendPage(response: ServerResponse, status: number, page: AnswerPage) {
    // This listener brings the app forward only after a sign-in, so no other page offers it.
    const openPath = page === "signedIn" || page === "elsewhere" ? OPEN_PATH : undefined;
    const link = openHere ? openPath : options.returnUrl;
    response.writeHead(status, { ...PAGE_HEADERS, connection: "close" });
    response.end(callbackPage(page, options.language, appName, link));
  }

  function answerCallback(query: URLSearchParams, response: ServerResponse) {
    if (ended) return sendPage(response, 410, ended === "with-code" ? "elsewhere" : "finished");
    // Any program and any web page can reach this port: only this sign-in's state may end it.
    if (query.get("state") !== options.state) {
      if (!hasLoggedStray) {
        log.warn("[brivane-auth] ignored a sign-in callback with an unexpected state");
      }
      hasLoggedStray = true;
      return sendPage(response, 400, "stray");
    }
    const outcome = outcomeOf(query);
    const hasCode = typeof outcome === "string";
    sendPage(response, hasCode ? 200 : 400, hasCode ? "signedIn" : "failed");
    end(outcome, { linger: true });
    if (hasCode) void bringForward();
  }

  const server = await listenOnLoopback(options.port, (url, response) => {
    if (url?.pathname === BRIVANE_OIDC_REDIRECT_PATH) {
      answerCallback(url.searchParams, response);
    } else if (url?.pathname === OPEN_PATH && openHere && ended === "with-code") {
      response.writeHead(204, { "cache-control": "no-store", connection: "close" }).end();
      void bringForward();
    } else {
      response.writeHead(404, { connection: "close" }).end();
    }
  }).catch((error: NodeJS.ErrnoException) => {
    // Windows refuses the ports that it keeps for virtual machines as if they were closed files.
    const isTaken = error.code === "EADDRINUSE" || error.code === "EACCES";
    throw isTaken ? portBusy(options.port, log) : error;
  });

  const waiting = setTimeout(() => {
    const seconds = Math.round(timeoutMs / 1000);
    log.warn(`[brivane-auth] sign-in timed out: no answer from the browser in ${seconds} s`);
    end(new BrivaneSignInError("timed-out", "Brivane sign-in timed out."), { linger: false });
  }, timeoutMs);

  const namedPort = options.redirectPort || server.port;
  return {
    redirectUri: `http://127.0.0.1:${namedPort}${BRIVANE_OIDC_REDIRECT_PATH}`,
    code: code.promise,
    cancel: () => end(new Error("Brivane sign-in was cancelled."), { linger: false }),
    close: server.close,
  };
}

/** The authorization code, or why the browser brought none. */
function outcomeOf(query: URLSearchParams): string | Error {
  const error = query.get("error");
  if (error) return new Error(`Brivane sign-in failed: ${error}`);
  return query.get("code") || new Error("Brivane sign-in returned no code.");
}

function portBusy(port: number, log: Log) {
  log.warn(
    `[brivane-auth] port busy: 127.0.0.1:${port} is taken, by another copy of the app signing in or another program`,
  );
  const message = `Port ${port} is in use; Brivane sign-in needs it free.`;
  return new BrivaneSignInError("port-busy", message);
}
