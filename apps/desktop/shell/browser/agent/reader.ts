// Reads a tab's page with its frames, and finds the element behind a uid again.
import { fieldsOf } from "@ombrelay/foundation/values/plain-object";
import { shownText } from "@ombrelay/types/shown-text";
import type { Protocol } from "devtools-protocol";
import type { SessionId, TabChannel } from "./channel.ts";
import { cutSnapshot, type NextPart, pageContent, SNAPSHOT_CHARS } from "./cut-snapshot.ts";
import { type AXNode, type Frame, type Line, outlineOf, type UidRecord } from "./outline.ts";
import * as inThePage from "./page-functions.ts";
import type { PageNode } from "./page-types.ts";
import { pageWords, withoutLayoutMarks } from "./page-words.ts";
import { viewOf } from "./view.ts";

/** With twice as many, the outline takes longer than a command may. */
const MOST_ELEMENTS = 30_000;
const FRAMES_ONLY = [{ type: "iframe", exclude: false }, { exclude: true }];

/** Where a script runs. Without a context, in the session's own frame. */
type FrameScope = { sessionId?: string; contextId?: number };
type Evaluated = { value: unknown; thrown?: string };

export type AddressedNode = UidRecord & { backendNodeId: number };

/** How the debugger words that an element, or the page it was on, is gone. */
const IS_GONE = /with (given|specified) id|not belong to the document|navigated or closed/;

function tellIfGone(cause: Error): never {
  if (!IS_GONE.test(cause.message)) throw cause;
  throw new Error("That element is no longer on the page. Take a new web_snapshot.", { cause });
}

/** What the page's console shows of an exception, without the stack. */
export function exceptionLine({ text, exception }: Protocol.Runtime.ExceptionDetails): string {
  const [first] = String(exception?.description ?? exception?.value ?? "").split("\n", 1);
  return pageWords([text, first].filter(Boolean).join(" "));
}

export function createReader(tab: TabChannel) {
  /** By frame id, for the frames that run in another process. */
  let frameSessions: Map<string, string> | undefined;
  /** The last snapshot's. A navigation keeps them; an element that is gone then fails by itself. */
  let records: UidRecord[] | undefined;
  /** What the last snapshot left out. */
  let nextPart: NextPart | undefined;
  /** Where the next snapshot begins, once the agent has scrolled as it was told to. */
  let readOnFrom: Line | undefined;

  function followFrames() {
    const sessions = new Map<string, string>();
    tab.on("Target.attachedToTarget", ({ targetInfo, sessionId }) => {
      sessions.set(targetInfo.targetId, sessionId);
      tab.followSession(sessionId);
    });
    tab.on("Target.detachedFromTarget", ({ sessionId }) => {
      tab.forgetSession(sessionId);
      for (const [frameId, known] of sessions) if (known === sessionId) sessions.delete(frameId);
    });
    return sessions;
  }

  /** The debugger announces every frame before it responds, so the map is complete by then. */
  async function sessionsOfFrames(sessionId: SessionId) {
    frameSessions ??= followFrames();
    const attach = { autoAttach: true, waitForDebuggerOnStart: false, flatten: true };
    await tab.send("Target.setAutoAttach", { ...attach, filter: FRAMES_ONLY }, sessionId);
    return frameSessions;
  }

  async function frameOf(sessionId?: string, frameId?: string): Promise<Frame> {
    const params = { computedStyles: ["overflow-y"] };
    const [{ nodes = [] }, layout] = await Promise.all([
      tab.send("Accessibility.getFullAXTree", { frameId }, sessionId),
      frameId
        ? undefined
        : tab.send("DOMSnapshot.captureSnapshot", params, sessionId).catch(() => undefined),
    ]);
    const frame: Frame = { axNodes: nodes, sessionId, layout, frames: new Map() };
    const holders = nodes.filter((node) => node.role?.value === "Iframe" && node.backendDOMNodeId);
    if (holders.length === 0) return frame;

    const sessions = await sessionsOfFrames(sessionId);
    async function readEmbedded(holder: AXNode) {
      const backendNodeId = holder.backendDOMNodeId;
      const { node } = await tab.send("DOM.describeNode", { backendNodeId }, sessionId);
      if (!node.frameId) return;
      const own = sessions.get(node.frameId);
      frame.frames.set(holder, await (own ? frameOf(own) : frameOf(sessionId, node.frameId)));
    }
    // A frame that can't be read is left out, and the rest of the page stays.
    await Promise.allSettled(holders.map(readEmbedded));
    return frame;
  }

  /** Returns the value of an expression, in the tab's own frame unless told, and what it threw. */
  async function evaluate(expression: string, { sessionId, contextId }: FrameScope = {}) {
    const params = { expression, contextId, returnByValue: true };
    const answer = await tab.send("Runtime.evaluate", params, sessionId);
    const thrown = answer.exceptionDetails && exceptionLine(answer.exceptionDetails);
    return { value: answer.result.value as unknown, thrown };
  }

  async function scopeOf(frameId: string, sessionId: SessionId): Promise<FrameScope> {
    const world = { frameId, worldName: "agent" };
    const { executionContextId } = await tab.send("Page.createIsolatedWorld", world, sessionId);
    return { sessionId, contextId: executionContextId };
  }

  /** Whether the page, a component or a frame in it shows the text. Null while the page has no body. */
  async function showsText(text: string) {
    // A page often sets other blanks than a plain space, as in "5 €", and breaks its lines anywhere.
    const wanted = JSON.stringify(text.replace(/\s+/g, " "));
    const search = `document.body && (${inThePage.visibleText})().replace(/\\s+/g, " ").includes(${wanted})`;
    const { value } = await evaluate(search);
    if (value !== false) return value;

    const sessions = new Set<SessionId>([undefined]);
    for (const sessionId of sessions) {
      for (const embedded of (await sessionsOfFrames(sessionId)).values()) sessions.add(embedded);
      const { frameTree } = await tab.send("Page.getFrameTree", {}, sessionId);
      const frames = sessionId ? [frameTree] : [...(frameTree.childFrames ?? [])];
      for (const { frame, childFrames = [] } of frames) {
        if ((await evaluate(search, await scopeOf(frame.id, sessionId))).value) return true;
        frames.push(...childFrames);
      }
    }
    return false;
  }

  async function frameInMiddle({ sessionId, contextId }: FrameScope) {
    const expression = "document.elementFromPoint(innerWidth / 2, innerHeight / 2)";
    const { result } = await tab.send("Runtime.evaluate", { expression, contextId }, sessionId);
    if (!/^HTMLI?FrameElement$/.test(result.className ?? "")) return;
    const { objectId } = result;
    const { frameId = "" } = (await tab.send("DOM.describeNode", { objectId }, sessionId)).node;
    const own = (await sessionsOfFrames(sessionId)).get(frameId);
    if (own) return { sessionId: own };
    return scopeOf(frameId, sessionId);
  }

  /** As by a wheel, a frame in the middle of the view scrolls first, and at its end what is around it. */
  async function turnWheel(dy?: number, scope: FrameScope = {}): Promise<Evaluated> {
    const inner = await frameInMiddle(scope).catch(() => undefined);
    const scrolled = inner && (await turnWheel(dy, inner));
    const { moved } = fieldsOf(scrolled?.value);
    return scrolled && moved ? scrolled : evaluate(`(${inThePage.scrollPage})(${dy ?? ""})`, scope);
  }

  async function scroll(dy?: number) {
    readOnFrom = nextPart?.dy === dy ? nextPart?.line : undefined;
    nextPart = undefined;
    return { ...(await turnWheel(dy)), readsOn: !!readOnFrom };
  }

  /** Chromium would take so long over the outline of such a page that the tab is lost to the agent. */
  async function readLargePage(): Promise<string | undefined> {
    const values = [inThePage.scrollPage, MOST_ELEMENTS, SNAPSHOT_CHARS];
    const { value } = await evaluate(`(${inThePage.readLargePage})(${values.join()})`);
    if (!value) return;
    const { text, dy } = value as NonNullable<ReturnType<typeof inThePage.readLargePage>>;
    const advice = dy
      ? ` To read on, scroll with web_act by dy ${dy} and take a new web_snapshot.`
      : "";
    return `${pageContent(`Page text:\n${shownText(withoutLayoutMarks(text))}`)}\n\nThe page is too long to list its elements, so this is its text from about where the tab is scrolled to.${advice}`;
  }

  async function renderSnapshot(): Promise<string> {
    const from = readOnFrom;
    readOnFrom = nextPart = undefined;
    const large = await readLargePage();
    if (large) {
      records = [];
      return large;
    }
    // Only a long page needs its layout, but asking for it later would take longer.
    const metricsSent = tab.send("Page.getLayoutMetrics", {}).catch(() => undefined);
    const page = await frameOf();
    const lines = outlineOf(page);
    records = lines;
    const whole = lines.map(({ text }) => text).join("\n");
    if (whole.length > SNAPSHOT_CHARS) {
      const view = viewOf(page, await metricsSent);
      const { text, next } = cutSnapshot(lines, view, from);
      nextPart = next;
      return text;
    }
    if (whole) return pageContent(whole);
    const { value } = await evaluate("document.body?.innerText.slice(0, 3000)");
    return pageContent(`Page text:\n${value ?? ""}`);
  }

  function nodeOf(uid: unknown): AddressedNode {
    if (!records) throw new Error("Take a web_snapshot of this tab first.");
    const record = records[Number(uid) - 1];
    if (record?.isWholePage) {
      throw new Error(
        `[${uid}] is the whole page. Name the uid of an element in it. To close a menu or a box, press Escape with web_act.`,
      );
    }
    if (record?.backendNodeId !== undefined) return record as AddressedNode;
    throw new Error(`There is no uid ${uid} in the last snapshot. Take a new web_snapshot.`);
  }

  /** Returns the means to run functions of `page-functions.ts` on the node's element. */
  async function objectOf({ backendNodeId, sessionId }: AddressedNode) {
    const { object } = await tab
      .send("DOM.resolveNode", { backendNodeId }, sessionId)
      .catch(tellIfGone);

    async function call(code: object, values: unknown[], returnByValue: boolean) {
      const params = {
        objectId: object.objectId,
        functionDeclaration: String(code),
        arguments: values.map((value) => ({ value })),
        returnByValue,
      };
      const answer = await tab.send("Runtime.callFunctionOn", params, sessionId).catch(tellIfGone);
      if (!answer.exceptionDetails) return answer.result;
      const line = exceptionLine(answer.exceptionDetails);
      throw new Error(`The element could not be used in the page: ${line}`);
    }

    return {
      inPage: async <Values extends unknown[], Result>(
        code: (this: PageNode, ...values: Values) => Result,
        ...values: Values
      ): Promise<Result> => (await call(code, values, true)).value,
      /** The debugger's id of the object that the function returns; none for null. */
      objectIdFrom: async (code: (this: PageNode) => unknown) =>
        (await call(code, [], false)).objectId,
    };
  }

  return { renderSnapshot, nodeOf, objectOf, evaluate, showsText, scroll };
}
