// What the agent does to a page as the member would: click, type, attach, press a key, choose.
import { firstOf } from "@ombrelay/foundation/async/first-of";
import { asTextList } from "@ombrelay/foundation/values/texts";
import type { Bounds, Point } from "@ombrelay/types/desktop/native-views";
import type { BrowserPanel } from "../panel/panel.ts";
import { type Call, type DrivenTab, type DrivenTabs, stringArg } from "./driven-tabs.ts";
import { keyEventsOf, typingEventsOf } from "./keys.ts";
import * as inThePage from "./page-functions.ts";
import { pageWords } from "./page-words.ts";
import { drawFrame } from "./pictures.ts";
import { pauseInFrame, REACTION } from "./reactions.ts";
import type { AddressedNode } from "./reader.ts";

const OPTIONS_TOLD = 50;
/** Two frames. The press may have the page left, which then doesn't respond. */
const HOLD = { ms: 34, limitMs: 500 };

/** A longer text would take seconds, and the key of a line break would submit the form. */
const TYPED_BY_KEYS = /^\P{Cc}{0,100}$/u;
const AFTER_KEY = { ms: 15, limitMs: 500 };
/** Masked fields place their caret up to 100 ms after they got the focus. */
const AFTER_FOCUS = { ms: 110, limitMs: 1000 };

/** An editor's paragraphs read as more line breaks than were typed, and two blanks as one. */
const asTyped = (text: string) =>
  text
    .replace(/[\r\n]+/g, "\n")
    .replace(/[ \u00a0]+/g, " ")
    .trim();

/** The page may shorten or reformat what it was given. */
const butHolds = (given: string, held: string | null) =>
  held === null || asTyped(held) === asTyped(given)
    ? ""
    : `, but it now holds "${pageWords(held)}".`;

/** Without the empty ones. Their number stays when an editor tidies a pasted text, such as its quotation marks. */
const linesIn = (text: string) => text.match(/\S.*/g)?.length ?? 0;

export function createInputVerbs(panel: BrowserPanel, { pageForInput }: DrivenTabs) {
  /** Looked up at once: by the time of its turn, a parallel snapshot may have given out new uids. */
  function targetOf(call: Call) {
    const tab = pageForInput(call);
    const node = tab.nodeOf(call.args.uid);
    return { tab, node, named: `[${call.args.uid}] "${pageWords(node.name)}"` };
  }

  async function click(call: Call) {
    const { tab, node, named } = targetOf(call);
    const { backendNodeId, sessionId } = node;
    const answer = await tab.withReaction(node, async (acting) => {
      const [element] = await Promise.all([
        tab.objectOf(node),
        // An element without a box can't be scrolled to; it is clicked by script below.
        tab.send("DOM.scrollIntoViewIfNeeded", { backendNodeId }, sessionId).catch(() => {}),
      ]);
      // First: it may take so long that the element has moved or its page is left, and longer than
      // a page has for opening its pop-up.
      await drawFrame(tab);
      const point = await findClickPoint(tab, node, element);
      if (typeof point === "string") throw new Error(`Did not click ${named}: ${point}.`);
      call.ended.throwIfAborted();
      panel.inputForAgent(tab.page);
      acting(`Clicked ${named}`);
      await (point
        ? clickAt(tab, sessionId, element, point)
        : element.inPage(inThePage.clickByScript));
      return `Clicked ${named}`;
    });
    await panel.downloadsSettled(tab.page);
    return answer;
  }

  async function fill(call: Call) {
    const target = targetOf(call);
    const files = asTextList(call.args.files);
    if (files) return attachFiles(target, files, call.ended);
    const { tab, node, named } = target;
    const text = stringArg(call.args.value);
    /** A dialog that a key opened has taken the focus, too. */
    const filled = (typed: string) =>
      `Filled ${named}${typed === text ? "" : ` only with "${typed}", as the focus then left it`}`;
    return tab.withReaction(node, async (acting) => {
      const element = await tab.objectOf(node);
      async function makeReady() {
        const ready = await element.inPage(inThePage.readyToFill, text);
        if ("takes" in ready) return ready.takes;
        throw new Error(`Did not fill ${named}: ${ready.refusal}. Nothing was typed.`);
      }
      /** Some fields refuse a paste, or join its lines. They are then ready for the text to be typed. */
      async function tookPaste() {
        const editable = await element.inPage(inThePage.countEditable);
        if (!(await element.inPage(inThePage.pasteLines, text))) return false;
        // Block editors lay the lines out a moment later.
        await pauseInFrame(tab, node.sessionId, REACTION);
        const held = (await element.inPage(inThePage.heldText)) ?? text;
        if (linesIn(held) >= linesIn(text)) return true;
        if ((await element.inPage(inThePage.countEditable)) > editable) return true;
        await makeReady();
        return false;
      }
      const takes = await makeReady();
      call.ended.throwIfAborted();
      panel.inputForAgent(tab.page);
      let typed = text;
      // A key needs a tab that draws, and some editors take in their selection a moment later.
      if (takes !== "value") await drawFrame(tab);
      if (takes === "area") await selectAllByKeys(tab);
      if (takes === "line" && TYPED_BY_KEYS.test(text)) {
        await pauseInFrame(tab, node.sessionId, AFTER_FOCUS);
        // The page may have moved the focus meanwhile.
        await makeReady();
        await selectAllByKeys(tab);
        typed = await typeByKeys(tab, node, element, text, (soFar) => {
          call.ended.throwIfAborted();
          acting(filled(soFar));
        });
      } else {
        acting(filled(text));
        if (takes === "value") await element.inPage(inThePage.setValue, text);
        else if (takes !== "content" || !(await tookPaste())) {
          // It goes to the focused element, in whichever frame that is.
          await tab.send("Input.insertText", { text });
        }
      }
      if (takes === "content") await element.inPage(inThePage.moveCaretToEnd);
      return `${filled(typed)}${butHolds(typed, await element.inPage(inThePage.heldText))}`;
    });
  }

  function attachFiles(
    { tab, node, named }: ReturnType<typeof targetOf>,
    files: string[],
    ended: AbortSignal,
  ) {
    return tab.withReaction(node, async (acting) => {
      const objectId = await (await tab.objectOf(node)).objectIdFrom(inThePage.fileFieldOf);
      // Many pages hide their file field behind a button.
      const chooser = objectId ? undefined : tab.chooserOpenedBy(node);
      if (!objectId && !chooser) {
        throw new Error(
          `Did not attach files to ${named}: it is no file field. If clicking it opens a file chooser, click it first. Nothing was attached.`,
        );
      }
      const { sessionId } = chooser ?? node;
      const field = { objectId, backendNodeId: chooser?.backendNodeId };
      if (files.length > 1) {
        const { node } = await tab.send("DOM.describeNode", field, sessionId);
        // Chromium would keep the first file and drop the others without an error.
        if (!node.attributes?.includes("multiple")) {
          throw new Error(
            `Did not attach files to ${named}: it takes one file at a time. Nothing was attached.`,
          );
        }
      }
      ended.throwIfAborted();
      const sentence = `Attached ${files.join(", ")} to ${named}`;
      acting(sentence);
      await tab.send("DOM.setFileInputFiles", { files, ...field }, sessionId);
      return sentence;
    });
  }

  async function press(call: Call) {
    const tab = pageForInput(call);
    const name = stringArg(call.args.key);
    const events = keyEventsOf(name);
    const answer = await tab.withReaction(undefined, async (acting) => {
      await drawFrame(tab);
      call.ended.throwIfAborted();
      panel.inputForAgent(tab.page, events[0].key);
      acting(`Pressed ${name}.`);
      for (const event of events) await tab.send("Input.dispatchKeyEvent", event);
      return `Pressed ${name}.`;
    });
    // A form that Enter submits may answer with a file.
    await panel.downloadsSettled(tab.page);
    return answer;
  }

  async function select(call: Call) {
    const { tab, node, named } = targetOf(call);
    const { option } = call.args;
    if (typeof option !== "string") {
      throw new Error("Name the option to choose in option, by its text or its value.");
    }
    return tab.withReaction(node, async () => {
      const element = await tab.objectOf(node);
      call.ended.throwIfAborted();
      panel.inputForAgent(tab.page);
      const choice = await element.inPage(inThePage.chooseOption, option);
      if ("chosen" in choice) {
        return `Chose "${pageWords(choice.chosen)}" in ${named}${butHolds(choice.chosen, choice.held)}`;
      }
      // Of a long list, the likeliest come first.
      const isLike = (text: string) => text.toLowerCase().includes(option.toLowerCase());
      const sorted = new Set([...choice.options.filter(isLike), ...choice.options]);
      const texts = [...sorted].slice(0, OPTIONS_TOLD).map((text) => `"${text}"`);
      const listed = texts.length > 0 ? ` Its options are ${pageWords(texts.join(", "))}.` : "";
      throw new Error(
        `Did not choose in ${named}: ${choice.refusal}.${listed} Nothing was chosen.`,
      );
    });
  }

  return { click, fill, press, select };
}

/**
 * Many fields keep their value by the keys, and put the old one back after a text that came without.
 * Returns what was typed before the focus left the element.
 */
async function typeByKeys(
  tab: DrivenTab,
  { sessionId }: AddressedNode,
  element: PageElement,
  text: string,
  beforeKey: (typed: string) => void,
) {
  let typed = "";
  for (const character of text ? [...text] : [""]) {
    if (!(await element.inPage(inThePage.hasFocus))) break;
    typed += character;
    beforeKey(typed);
    for (const event of typingEventsOf(character)) {
      await tab.send("Input.dispatchKeyEvent", event);
    }
    // In the page, so that its own timers for this key come first.
    await pauseInFrame(tab, sessionId, AFTER_KEY);
  }
  return typed;
}

/**
 * Many code editors and date fields draw their text themselves. Only by these keys do they select the
 * whole of it.
 */
async function selectAllByKeys(tab: DrivenTab) {
  const { value: isMac } = await tab.evaluate('navigator.platform.startsWith("Mac")');
  const key = { key: "a", code: "KeyA", windowsVirtualKeyCode: 65, modifiers: isMac ? 4 : 2 };
  for (const type of ["rawKeyDown", "keyUp"] as const) {
    await tab.send("Input.dispatchKeyEvent", { type, ...key });
  }
}

type PageElement = Awaited<ReturnType<DrivenTab["objectOf"]>>;

/** In the coordinates of the element's own frame, and in those of the outermost frame of its session. */
type ClickPoint = { inFrame: Point; inSession: Point };

/**
 * The point of the element to click, or why a click would miss it. Null without a place to click. Looks
 * outwards too: something of the page around a frame may cover the point in it.
 */
async function findClickPoint(
  tab: DrivenTab,
  { sessionId, holder }: AddressedNode,
  element: PageElement,
) {
  async function look(): Promise<ClickPoint | string | null> {
    let found = await element.inPage(inThePage.findClickPoint);
    if (!found || typeof found === "string") return found;
    const point = { inFrame: found, inSession: found };
    for (let frame = holder; frame; frame = frame.holder) {
      const around = await tab.objectOf(frame as AddressedNode);
      const framed: Point = await around.inPage(inThePage.placeInFrame, found);
      found = await around.inPage(inThePage.findClickPoint, framed);
      if (!found || typeof found === "string") return found;
      if (frame.sessionId === sessionId) point.inSession = found;
    }
    return point;
  }
  const found = await look();
  if (!holder || typeof found !== "string") return found;
  // The page around may have a header that stays in place.
  await element.inPage(inThePage.scrollToMiddle);
  // Frames in other processes move along later.
  await drawFrame(tab);
  return look();
}

async function clickAt(
  tab: DrivenTab,
  sessionId: string | undefined,
  element: PageElement,
  { inFrame, inSession }: ClickPoint,
) {
  // A frame's own session takes that frame's coordinates, which are never scaled.
  const scale = sessionId ? 1 : tab.scale();
  const send = (type: "mousePressed" | "mouseReleased", { x, y }: Point) => {
    const event = { type, x: x * scale, y: y * scale, button: "left", clickCount: 1 } as const;
    return tab.send("Input.dispatchMouseEvent", event, sessionId);
  };
  const bounds = () => element.inPage(inThePage.boundsOf).catch(() => null);

  const before = await bounds();
  const pressed = send("mousePressed", inSession);
  async function release() {
    // Held as by a finger: many pages listen for the release only a moment after the press.
    const held = pauseInFrame(tab, sessionId, HOLD).then(bounds);
    const now = await firstOf(held, { ms: HOLD.limitMs });
    // The press took the focus from a field, whose warning may have come or gone above the element. One
    // that only grew may have opened a list, of which the release must choose nothing.
    const hasLeft = before && now && !holdsPoint(now, inFrame);
    const moved = (axis: "x" | "y") => (hasLeft ? now[axis] - before[axis] : 0);
    await send("mouseReleased", { x: inSession.x + moved("x"), y: inSession.y + moved("y") });
  }
  await Promise.all([pressed, release()]);
}

const holdsPoint = ({ x, y, width, height }: Bounds, at: Point) =>
  at.x >= x && at.x < x + width && at.y >= y && at.y < y + height;
