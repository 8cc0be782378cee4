// `net`, and a session's `fetch`, user agent and proxy.
import type { ClientRequest, Net } from "electron";
import { emitSafely } from "../api/events.ts";
import { apiObject } from "../api/objects.ts";
import { type Context, requireReady } from "../context.ts";
import { createClientRequest } from "./client-request.ts";
import { fetchInPartition, refuseRedirect } from "./fetch.ts";
import type { SessionFeature, Sessions } from "./sessions.ts";

const SYSTEMS: Partial<Record<NodeJS.Platform, string>> = {
  darwin: "Macintosh; Intel Mac OS X 10_15_7",
  win32: "Windows NT 10.0; Win64; x64",
};

export function createNetwork(context: Context) {
  const { app, faults } = context;
  // One answer for all partitions, until `setSystemProxy` changes it.
  let systemProxy = "DIRECT";
  /** The unfinished requests of `net.request`, each with its partition. */
  const running = new Map<ClientRequest, unknown>();

  // Put together at each call, so it shows the app's present name. Characters unfit for a product
  // token are dropped: "My App" becomes "MyApp".
  const usualUserAgent = () =>
    [
      `Mozilla/5.0 (${SYSTEMS[process.platform] ?? "X11; Linux x86_64"})`,
      "AppleWebKit/537.36 (KHTML, like Gecko)",
      `${app.getName().replace(/[^\w.-]/g, "")}/${app.getVersion()}`,
      `Chrome/${process.versions.chrome} Electron/${process.versions.electron} Safari/537.36`,
    ].join(" ");

  const sessionFeature: SessionFeature = (partition) => {
    // Belongs to one partition. Until the app sets it, the usual one is used, and
    // `fetchInPartition` asks for it at each request that has no user agent of its own.
    let userAgent: string | undefined;
    return {
      getUserAgent: () => userAgent ?? usualUserAgent(),
      setUserAgent: (value) => void (userAgent = value),
      async closeAllConnections() {
        for (const [request, owner] of running) {
          if (owner !== partition) continue;
          request.abort();
          // An aborted client keeps quiet about the resulting error, so the error is emitted here
          // by hand. The client's "close" then takes it out of `running`.
          emitSafely(request, "error", new Error("net::ERR_ABORTED"));
        }
      },
      resolveProxy: async () => systemProxy,
      async fetch(input, init) {
        const request = new Request(input, init);
        // Credentials that aren't mentioned default to "same-origin" in a `Request`, so cookies
        // are used unless the app says "omit".
        const usesCookies = request.credentials !== "omit";
        // Lets redirects pass in the mode "follow" and rejects the promise in the other two.
        const onRedirect = () => refuseRedirect(request.redirect);
        return fetchInPartition({ partition, faults, request, usesCookies, onRedirect });
      },
    };
  };

  return {
    sessionFeature,
    /** Changes what `resolveProxy` returns. No request really goes through it. */
    setSystemProxy: (answer: string) => void (systemProxy = answer),
    // Takes the sessions as an argument because they are built later, out of this object's own
    // `sessionFeature`.
    createNet: (sessions: Sessions) =>
      apiObject<Net>("net", {
        // Goes through the default session, so a user agent set there applies here too. Being
        // async, it turns an exception into a rejected promise.
        fetch: async (input, init) => sessions.session.defaultSession.fetch(input, init),
        isOnline: () => !faults.has("offline"),
        request(given) {
          requireReady(context, "net");
          const options = typeof given === "string" ? { url: given } : given;
          // A session object wins over the name of a partition.
          const partition = options.session
            ? sessions.partitionOf(options.session)
            : sessions.partition(options.partition ?? "");
          const request = createClientRequest(options, { partition, faults });
          // Kept until "close", so that `closeAllConnections` can find the requests of its
          // partition.
          running.set(request, partition);
          return request.once("close", () => running.delete(request));
        },
      }),
  };
}
