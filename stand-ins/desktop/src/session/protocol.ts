// `protocol`: a partition's handlers of the app's own schemes, which answer at the gate.
import type { Protocol } from "electron";
import { apiObject, lacking } from "../api/objects.ts";
import { ignoreGone } from "../chromium/connection.ts";
import type { HeldRequest, Verdict } from "../chromium/gate.ts";
import type { ContentsFeature, Page } from "../contents/page.ts";
import type { Context } from "../context.ts";
import { createChangingCheck } from "./changing-check.ts";
import type { SessionFeature, Sessions } from "./sessions.ts";

type Handler = Parameters<Protocol["handle"]>[1];

/**
 * Chromium sees an app's scheme as an http address below "localhost". The gate holds requests to
 * such addresses, `judge` translates them back, and the app's handler answers.
 */
export function createProtocol(
  { app, schemes }: Context,
  pageOfFrame: (frameId: string) => Page | undefined,
) {
  const sessionFeature: SessionFeature = (partition) => {
    const handlers = new Map<string, Handler>();

    async function judge({ request, frameId, responseStatusCode }: HeldRequest) {
      const url = schemes.toApp(request.url);
      const handler = handlers.get(url.split(":", 1)[0]!);
      // Returning nothing means that there is no answer from here. That is so without a handler,
      // when a response is already there, and when the frame's page belongs to another partition,
      // since a gate serves a whole browser.
      if (!handler || responseStatusCode || pageOfFrame(frameId)?.partition !== partition) return;
      return fulfilling(await handler(new Request(url, { method: request.method })));
    }
    const setPatterns = createChangingCheck(partition, judge);
    const update = () =>
      setPatterns(
        [...handlers.keys()].map((name) => ({ urlPattern: `http://*.${name}.localhost/*` })),
      );

    const protocol = apiObject<Protocol>("protocol", {
      handle(scheme, handler) {
        if (!schemes.has(scheme)) throw lacking("handlers of schemes not registered as standard");
        // A second handler for a scheme is refused and doesn't replace the first; the app has to
        // call `unhandle` before.
        if (handlers.has(scheme)) throw new Error(`Failed to register protocol: ${scheme}`);
        handlers.set(scheme, handler);
        update();
      },
      unhandle(scheme) {
        // `delete` tells whether there was a handler, so the test and the removal are one step.
        if (!handlers.delete(scheme)) throw new Error(`Failed to unhandle protocol: ${scheme}`);
        update();
      },
    });
    return { protocol };
  };

  // Turns the app's response into an answer for the gate. A content security policy may name the
  // app's schemes and has to be translated to what Chromium sees. The body goes as base64, so
  // binary data survives.
  async function fulfilling(response: Response): Promise<Verdict> {
    const responseHeaders = [...response.headers].map(([name, value]) => ({
      name,
      value: name === "content-security-policy" ? schemes.policyToChromium(value) : value,
    }));
    const body = Buffer.from(await response.arrayBuffer()).toString("base64");
    return { fulfill: { responseCode: response.status, responseHeaders, body } };
  }

  /** A frame that asks for such an address makes no request, so it is sent to the translated one. */
  const contentsFeature: ContentsFeature = (page) => {
    // Not at "frameRequestedNavigation": the frame's own navigation begins later, and would abort ours.
    page.frames.on("Page.frameStartedNavigating", ({ frameId, url: asked }, session) => {
      const url = schemes.toChromium(asked);
      // An unchanged address needs no help, and this also ends the round when the navigation sent
      // below raises the event again. The main frame, whose id is that of the target, is left
      // alone.
      if (url === asked || frameId === page.target?.id) return;
      // A frame in another process has its own session, and the command must go there. Otherwise
      // the session that reported the event is used.
      const own = page.frameSessions.get(frameId) ?? session;
      own.send("Page.navigate", { url, frameId }).catch(ignoreGone);
    });
    return {};
  };

  return {
    sessionFeature,
    contentsFeature,
    /** The module's own object, whose handlers are the default partition's. */
    createModule: ({ session }: Sessions) =>
      apiObject<Protocol>("protocol", {
        // Schemes have to be known before the app is ready, so a late call throws and registers
        // nothing.
        registerSchemesAsPrivileged(list) {
          if (app.isReady()) throw new Error("Schemes must be registered before the app is ready.");
          schemes.register(list);
        },
        // The default session is looked up at each call, so creating the module doesn't need it
        // yet.
        handle: (scheme, handler) => session.defaultSession.protocol.handle(scheme, handler),
        unhandle: (scheme) => session.defaultSession.protocol.unhandle(scheme),
      }),
  };
}
