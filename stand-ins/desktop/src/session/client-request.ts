// `net.request`: the only client of the runtime that shows a redirect to its caller.
import { Readable } from "node:stream";
import type { ClientRequest, ClientRequestConstructorOptions } from "electron";
import { emitSafely } from "../api/events.ts";
import { apiEmitter } from "../api/objects.ts";
import { type FetchJob, fetchInPartition, refuseRedirect } from "./fetch.ts";

/**
 * Written chunks are gathered, and nothing is sent before `end`. From then on the outcome arrives
 * as events on the returned client.
 */
export function createClientRequest(
  options: ClientRequestConstructorOptions,
  place: Pick<FetchJob, "partition" | "faults">,
): ClientRequest {
  const { protocol = "http:", hostname, port, path = "/", method, redirect = "follow" } = options;
  const host = options.host ?? (port ? `${hostname}:${port}` : hostname);
  const url = options.url ?? `${protocol}//${host}${path}`;
  const headers = new Headers(options.headers as Record<string, string>);
  const chunks: Buffer[] = [];
  const aborting = new AbortController();
  let follows = false;

  // Runs between two hops of `fetchInPartition`. Since `follows` is tested right after the event,
  // a listener must call `followRedirect` while it handles the event; a later call is too late and
  // the request fails.
  const onRedirect: FetchJob["onRedirect"] = (response, next) => {
    if (redirect === "error") refuseRedirect(redirect);
    // Set anew at each redirect, so leave given for one doesn't carry over to the next.
    follows = redirect === "follow";
    // The keys name "set-cookie" once for each cookie; `Object.fromEntries` then merges these
    // equal entries into one.
    const lists = [...response.headers.keys()].map((name) => [name, valuesOf(response, name)]);
    emitSafely(
      client,
      "redirect",
      response.status,
      next.method,
      next.url,
      Object.fromEntries(lists),
    );
    if (!follows) refuseRedirect(redirect);
  };

  async function send() {
    // A GET request with a body, even an empty one, is refused by `Request`, so no chunks must
    // give undefined.
    const body = chunks.length > 0 ? Buffer.concat(chunks) : undefined;
    const request = new Request(url, { method, headers, body, signal: aborting.signal });
    const { credentials, useSessionCookies = false } = options;
    // An explicit `credentials` decides alone. Without it, cookies are left out unless
    // `useSessionCookies` asks for them.
    const usesCookies = credentials ? credentials !== "omit" : useSessionCookies;
    const response = await fetchInPartition({ ...place, request, usesCookies, onRedirect });
    const message = Object.assign(Readable.from(response.body ?? [], { objectMode: false }), {
      statusCode: response.status,
      statusMessage: response.statusText,
      headers: {
        ...Object.fromEntries(response.headers),
        ...(response.headers.has("set-cookie") && {
          "set-cookie": valuesOf(response, "set-cookie"),
        }),
      },
    });
    // Once there is a response, `send` has succeeded and the catch in `end` can't report an abort,
    // so the message does it. Destroying it also leads to the "close" below.
    aborting.signal.addEventListener("abort", () => {
      message.emit("aborted");
      message.destroy();
    });
    // The client closes when the body has been read to its end or destroyed, not when the response
    // arrives.
    message.once("close", () => emitSafely(client, "close"));
    emitSafely(client, "response", message);
  }

  const client = apiEmitter<ClientRequest>("ClientRequest", {
    setHeader: (name, value) => headers.set(name, value),
    getHeader: (name) => headers.get(name) ?? "",
    removeHeader: (name) => headers.delete(name),
    followRedirect: () => void (follows = true),
    // `Buffer.from` copies a buffer, so the caller may reuse its own.
    write: (chunk) => void chunks.push(Buffer.from(chunk)),
    end(chunk): ClientRequest {
      if (chunk) chunks.push(Buffer.from(chunk));
      send().catch((error) => {
        // An abort makes `send` fail too, but the caller asked for it, so it hears "abort" and
        // "close" without an "error".
        if (!aborting.signal.aborted) emitSafely(client, "error", error);
        emitSafely(client, "close");
      });
      return client;
    },
    abort() {
      if (aborting.signal.aborted) return;
      aborting.abort();
      // Delayed, so that a listener added just after the call to `abort` still hears it.
      process.nextTick(() => emitSafely(client, "abort"));
    },
  });
  return client;
}

/**
 * Cookies can't be joined by commas like other headers, since their expiry dates contain commas.
 */
const valuesOf = ({ headers }: Response, name: string) =>
  name === "set-cookie" ? headers.getSetCookie() : [headers.get(name)];
