// The page's tree of frames, as the objects that events and messages carry.
import type { WebFrameMain } from "electron";
import { apiObject } from "../api/objects.ts";
import type { CdpSession } from "../chromium/connection.ts";
import { originOf } from "../session/permissions.ts";
import type { Page } from "./page.ts";

/**
 * The parent is kept as an id and looked up on each read, so a removed parent reads as null.
 */
type Entry = { parentId: string | undefined; url: string; frame: WebFrameMain };
export type FrameTree = ReturnType<typeof followFrames>;

export function followFrames(page: Page) {
  // A flat map of the frames below the main one; the tree comes from each frame's parent.
  const children = new Map<string, Entry>();
  /** By frame: how to run code among the scripts of its document. */
  const worlds = new Map<unknown, { session: CdpSession; uniqueContextId: string }>();
  const below = (parent: WebFrameMain) =>
    [...children.values()].map(({ frame }) => frame).filter((frame) => frame.parent === parent);

  // Takes functions, not values, so a frame object can exist before the page has a target and
  // still show later addresses.
  function createFrame(
    idOf: () => string | undefined,
    urlOf: () => string,
    parentOf: () => WebFrameMain | null,
  ): WebFrameMain {
    const frame: WebFrameMain = apiObject<WebFrameMain>("WebFrameMain", {
      get url() {
        return urlOf();
      },
      get origin() {
        return originOf(urlOf()) ?? "null";
      },
      get osProcessId() {
        return page.processIds.get(idOf() ?? "") ?? 0;
      },
      get parent() {
        return parentOf();
      },
      get top() {
        return main;
      },
      get frames() {
        return below(frame);
      },
      // The frame itself comes first, then each child followed by its own descendants.
      get framesInSubtree() {
        return [frame, ...below(frame).flatMap((child) => child.framesInSubtree)];
      },
      async executeJavaScript(expression: string, userGesture?: boolean) {
        // Looked up at each call, because a new document brings a new context under the same frame
        // id.
        const { session, uniqueContextId } = worlds.get(idOf())!;
        const how = { userGesture, awaitPromise: true, returnByValue: true };
        const sent = { expression, uniqueContextId, ...how };
        const { result, exceptionDetails } = await session.send("Runtime.evaluate", sent);
        if (exceptionDetails) throw new Error(exceptionDetails.text);
        return result.value;
      },
      // Judged by whether the frame can be reached from the main one, so a frame below a removed
      // one counts as destroyed even while its own entry remains.
      isDestroyed: () => page.isDestroyed || !main.framesInSubtree.includes(frame),
    });
    return frame;
  }

  const main = createFrame(
    () => page.target?.id,
    () => page.url,
    () => null,
  );
  const byId = (id: string | undefined) =>
    id === page.target?.id ? main : (children.get(id ?? "")?.frame ?? null);

  page.frames.on("Runtime.executionContextCreated", ({ context }, session) => {
    const { frameId, isDefault } = context.auxData ?? {};
    // Only the default context is kept: that is where the document's own scripts run, unlike an
    // isolated world.
    if (isDefault) worlds.set(frameId, { session, uniqueContextId: context.uniqueId });
  });
  page.frames.on("Page.frameAttached", ({ frameId, parentFrameId }) => {
    // A frame reported again keeps its first object, so references that the app holds stay valid.
    if (children.has(frameId)) return;
    // These functions read the entry declared just below, so none may be called before that
    // declaration has run.
    const frame = createFrame(
      () => frameId,
      () => entry.url,
      () => byId(entry.parentId),
    );
    const entry: Entry = { parentId: parentFrameId, url: "about:blank", frame };
    children.set(frameId, entry);
  });
  page.frames.on("Page.frameDetached", ({ frameId, reason }) => {
    // "swap" means that the frame lives on in another process.
    if (reason === "remove") children.delete(frameId);
  });
  // A new document in the page ends its old child frames; the main frame's object stays the same.
  page.signals.on("committed", () => children.clear());

  return {
    main,
    byId,
    setUrl(id: string, url: string) {
      const child = children.get(id);
      if (child) child.url = url;
      else if (id === page.target?.id) page.url = url;
    },
  };
}
