// These functions run inside the page, most with an element as `this`. Each travels as its source
// text, so none may use anything else of this module, not even a constant.
// biome-ignore-all lint/performance/useDomNodeTextContent: the agent is told only what is visible
import type { Bounds, Point } from "@ombrelay/types/desktop/native-views";
import type { PageDocument, PageGlobal, PageNode, PageOption } from "./page-types.ts";

declare const window: PageGlobal;

/** Where in this frame a place lies that is one in the frame embedded by the element. */
export function placeInFrame(this: PageNode, inner: Point): Point {
  const { x, y, width } = this.getBoundingClientRect();
  const scale = width / this.offsetWidth || 1;
  const { paddingLeft, paddingTop } = window.getComputedStyle(this);
  return {
    x: x + (this.clientLeft + parseFloat(paddingLeft) + inner.x) * scale,
    y: y + (this.clientTop + parseFloat(paddingTop) + inner.y) * scale,
  };
}

/**
 * Where in its frame a click reaches the element, or why a click by the member would not. Null when
 * the member has no place to click, and a script must. `framed` is the only place that will do, of an
 * element that embeds a frame.
 */
export function findClickPoint(this: PageNode, framed?: Point): Point | string | null {
  const element = this.nodeType === 3 ? this.parentElement : this;
  if (!this.isConnected) return "it is no longer on the page: take a new web_snapshot";
  // The list's menu is drawn outside the page.
  if (element.matches("select:not([multiple]) option")) {
    return "it is an option of a list: choose it with web_act select";
  }
  if (element.matches(":disabled, :disabled option, [aria-disabled=true]")) return "it is disabled";
  // The mouse would take back every other choice.
  if (element.matches("option")) return null;

  const range = new window.Range();
  function middleOf(node: PageNode): Point | undefined {
    range.selectNode(node);
    // A link that wraps has a piece in each line. The middle of them all may lie outside it.
    const piece = [...range.getClientRects()].find(({ width, height }) => width && height);
    return piece && { x: piece.x + piece.width / 2, y: piece.y + piece.height / 2 };
  }
  const hitAt = (place?: Point) =>
    place ? element.getRootNode().elementFromPoint(place.x, place.y) : null;
  /** As drawn: a component's button holds the words that the page gave to the component. */
  function holds(found: PageNode) {
    let part: PageNode | undefined = found;
    while (part && part !== element) {
      part = part.assignedSlot ?? part.parentElement ?? part.getRootNode().host;
    }
    if (part) return true;
    if (!element.querySelector("slot")) return false;
    // Such a text without an element of its own is reported as the component.
    let { host } = element.getRootNode();
    while (host && host !== found) host = host.getRootNode().host;
    return host !== undefined;
  }
  let place = framed ?? middleOf(this);
  let hit = hitAt(place);
  // It may be larger than the view, or lie under a header that stays in place.
  if (!framed && (!hit || !holds(hit))) {
    element.scrollIntoView({ block: "center", inline: "center", behavior: "instant" });
    place = middleOf(this);
    hit = hitAt(place);
  }
  if (place && hit && holds(hit)) {
    const entries = "[role=option], [role*=item]";
    const controls = `a, button, [type=checkbox], [role=button], ${entries}`;
    const isInOther = (found: PageNode, others: string) =>
      element.contains(found.closest(others)?.parentElement ?? null);
    if (this !== element || !isInOther(hit, controls)) return place;
    // In the middle of an open folder lies one of its entries, and in that of a row perhaps a button.
    function firstText(others: string) {
      const isOwn = (text: PageNode) =>
        text.data?.trim() && middleOf(text) && !isInOther(text.parentElement, others);
      const { document } = window;
      return document.createTreeWalker(element, 4, (text) => (isOwn(text) ? 1 : 3)).nextNode();
    }
    const icons = "[aria-hidden=true]";
    const text = firstText(`${controls}, ${icons}`) ?? firstText(`${entries}, ${icons}`);
    return text ? findClickPoint.call(text) : place;
  }
  // The pointer passes through some texts and fields, and a member's click works on what holds them. A
  // link or a button is disabled this way, and a box is clicked by its label.
  const keepsPointer = 'a, button, iframe, [type="checkbox" i], [type="radio" i], [type="file" i]';
  const isPassed =
    hit === element.parentElement &&
    window.getComputedStyle(element).pointerEvents === "none" &&
    !element.matches(keepsPointer);
  if (place && isPassed) return place;
  // Many pages hide a checkbox, and draw its label as one. Some of them change it only when that label is
  // clicked. The hidden boxes of a row of stars lie in one corner, each under the label of another.
  const isBox = element.matches('[type="checkbox" i], [type="radio" i]');
  const labels = [...(element.labels ?? [])];
  const onLabel = labels.flatMap((label) => {
    const places = [place, isBox ? middleOf(label) : place];
    // A box of one pixel lies at its label's edge, which a rating may take for the next star.
    if (element.offsetWidth <= 1) places.reverse();
    return places.filter((at) => label.contains(hitAt(at)));
  });
  if (!hit || onLabel.length > 0 || (labels.length > 0 && hit.contains(element))) {
    // In a label, these keep the click for themselves.
    const controls = "a, button, input, select, textarea";
    return onLabel.find((at) => !hitAt(at)?.closest(controls)) ?? null;
  }
  const words = hit.getAttribute("aria-label") || hit.innerText || "";
  const shown = words.replace(/\s+/g, " ").trim().slice(0, 60);
  /** Many components hold the options of a list twice: unseen for screen readers, and as drawn. */
  const isUnseen = (box: PageNode | null): boolean =>
    !!box &&
    !box.contains(hit) &&
    ((Math.min(box.offsetWidth, box.offsetHeight) <= 1 &&
      window.getComputedStyle(box).overflowY === "hidden") ||
      isUnseen(box.parentElement));
  const advice = isUnseen(element)
    ? ", and never shown itself: click what the page shows in its place"
    : "";
  return `it is covered by <${hit.localName}>${shown && ` "${shown}"`}${advice}`;
}

/** Null for an element that is gone or not drawn. */
export function boundsOf(this: PageNode): Bounds | null {
  const element = this.nodeType === 3 ? this.parentElement : this;
  const { x, y, width, height } = element.getBoundingClientRect();
  return width && height ? { x, y, width, height } : null;
}

export function scrollToMiddle(this: PageNode) {
  const element = this.nodeType === 3 ? this.parentElement : this;
  element.scrollIntoView({ block: "center", inline: "center", behavior: "instant" });
}

export function clickByScript(this: PageNode) {
  const element = this.nodeType === 3 ? this.parentElement : this;
  element.scrollIntoView({ block: "center", inline: "center" });
  const list = element.matches("option") && element.closest("select[multiple]");
  if (!list) return element.click();
  element.selected = !element.selected;
  for (const type of ["input", "change"]) list.dispatchEvent(new Event(type, { bubbles: true }));
}

type Readiness = { refusal: string } | { takes: "value" | "line" | "content" | "area" };

/**
 * Focuses the element and selects what it holds. A field with a picker takes no text, only a whole
 * value of its own form. An "area" may be the hidden field of a code editor.
 */
export function readyToFill(this: PageNode, text: string): Readiness {
  const refuse = (refusal: string) => ({ refusal });
  if (!this.isConnected) return refuse("it is no longer on the page: take a new web_snapshot");
  if (this.localName === "select") {
    return refuse("it is a list: choose its option with web_act select");
  }
  const types = ["text", "search", "email", "url", "tel", "number", "password"];
  const examples = new Map([
    ["date", "2026-12-31"],
    ["time", "14:30"],
    ["datetime-local", "2026-12-31T14:30"],
    ["month", "2026-12"],
    ["week", "2026-W52"],
    ["color", "#336699"],
    ["range", this.value],
  ]);
  const type = this.localName === "input" ? (this.type ?? "") : "";
  const example = examples.get(type);
  const isField = this.localName === "textarea" || types.includes(type);
  if (!isField && !example && !this.isContentEditable && !this.editContext) {
    const isSlider = this.nodeType !== 3 && this.getAttribute("role") === "slider";
    const advice = isSlider ? ": click it, then press ArrowRight or ArrowLeft" : "";
    return refuse(`it cannot take text${advice}`);
  }
  if (this.readOnly) return refuse("it is read-only");
  if (example) {
    // It would empty the field, which holds no value of another form.
    const trial = this.cloneNode();
    trial.value = text;
    if (trial.value?.toLowerCase() !== text.toLowerCase()) {
      return refuse(`it takes a value such as ${example}`);
    }
  }
  this.focus();
  if (this.getRootNode().activeElement !== this) return refuse("it cannot take focus");
  if (example) return { takes: "value" };
  if (isField) this.select();
  else {
    this.ownerDocument.getSelection()?.selectAllChildren(this);
    // The browser tells it in a task of its own, perhaps only after the text has been typed.
    this.ownerDocument.dispatchEvent(new Event("selectionchange"));
  }
  if (this.localName === "textarea" || this.editContext) return { takes: "area" };
  return { takes: isField ? "line" : "content" };
}

/**
 * Block editors run the lines of a typed text together, and make blocks of a pasted one. Puts the text in the place of
 * what is selected, without the clipboard, and returns whether the page took it.
 */
export function pasteLines(this: PageNode, text: string): boolean {
  const paragraphs = "p, div, li, pre, blockquote, h1, h2, h3, h4, h5, h6";
  const hasLines = text.includes("\n") && !this.matches("[aria-multiline=false]");
  if (!hasLines || this.querySelector(paragraphs)) return false;
  const { ownerDocument } = this;
  // New blocks would land outside these, unless the field says that it takes several lines. Some editors draw a
  // table's cell as a <div>.
  const inBlock = "li, td, th, [contenteditable][class*=cell], h1, h2, h3, h4, h5, h6";
  if (this.closest(inBlock) && !this.matches("[aria-multiline=true]")) {
    for (const [at, line] of text.split(/\r?\n/).entries()) {
      if (at > 0) ownerDocument.execCommand("insertLineBreak");
      ownerDocument.execCommand("insertText", false, line);
    }
    return true;
  }
  ownerDocument.execCommand("delete");
  const clipboardData = new window.DataTransfer();
  clipboardData.setData("text/plain", text);
  const options = { clipboardData, bubbles: true, cancelable: true, composed: true };
  return !this.dispatchEvent(new window.ClipboardEvent("paste", options));
}

/** More than before once a block editor has made blocks, beside which the old one may stay empty. */
export function countEditable(this: PageNode): number {
  return [...this.getRootNode().querySelectorAll("[contenteditable]")].length;
}

export function hasFocus(this: PageNode): boolean {
  return this.getRootNode().activeElement === this;
}

/** After a text of several lines, Chromium leaves the caret in its last word. */
export function moveCaretToEnd(this: PageNode) {
  window.getSelection()?.modify("move", "forward", "documentboundary");
}

export function setValue(this: PageNode, value: string) {
  // A framework that watches the element's own property would take the change for its own.
  const inherited = Object.getOwnPropertyDescriptor(window.HTMLInputElement.prototype, "value");
  inherited?.set?.call(this, value);
  for (const type of ["input", "change"]) this.dispatchEvent(new Event(type, { bubbles: true }));
}

/**
 * Null for a field that is gone, as many are once their code is complete, and for that of a code editor,
 * which draws its text over it and leaves only a part in it.
 */
export function heldText(this: PageNode): string | null {
  if (!this.isConnected) return null;
  const { x, y, width, height } = this.getBoundingClientRect();
  const hit = this.getRootNode().elementFromPoint(x + width / 2, y + height / 2);
  if (this.localName === "textarea" && hit && hit !== this) return null;
  return (this.isContentEditable ? this.innerText : (this.editContext?.text ?? this.value)) ?? "";
}

export function fileFieldOf(this: PageNode): PageNode | null {
  const element = this.nodeType === 3 ? this.parentElement : this;
  const selector = 'input[type="file" i]';
  const field = [element, element.control].find((candidate) => candidate?.matches(selector));
  return field ?? element.querySelector(selector);
}

type Choice = { refusal: string; options: string[] } | { chosen: string; held: string };

/** Arrow keys would not do: they change a list's choice on one system and open its menu on another. */
export function chooseOption(this: PageNode, wanted: string): Choice {
  if (!this.isConnected) {
    return { refusal: "it is no longer on the page: take a new web_snapshot", options: [] };
  }
  const element = this.nodeType === 3 ? this.parentElement : this;
  const list = element.closest("select");
  if (!list) {
    const refusal = "it is no <select>: click it to open its options, then click the option";
    return { refusal, options: [] };
  }
  if (list.matches(":disabled")) return { refusal: "it is disabled", options: [] };
  const textOf = ({ text }: Pick<PageOption, "text">) => text.replace(/\s+/g, " ").trim();
  const all = [...list.options];
  const options = all.map(textOf);
  // Another group of the list may have an option of the same text.
  const namedFirst = [...all.filter((each) => element.contains(each)), ...all];
  const option =
    namedFirst.find((each) => textOf(each) === textOf({ text: wanted })) ??
    namedFirst.find(({ value }) => value === wanted);
  if (!option) return { refusal: `it has no option "${wanted}"`, options };
  if (option.matches(":disabled")) {
    return { refusal: `its option "${textOf(option)}" is disabled`, options };
  }
  if (!option.selected) {
    option.selected = true;
    for (const type of ["input", "change"]) list.dispatchEvent(new Event(type, { bubbles: true }));
  }
  return { chosen: textOf(option), held: [...list.selectedOptions].map(textOf).join(", ") };
}

/** The visible text of a frame with that of its components, which `innerText` leaves out. */
export function visibleText(root: PageDocument = window.document): string {
  const range = new window.Range();
  // Of a hidden element or a style sheet, `innerText` has the source.
  const isDrawn = (node: PageNode) => {
    range.selectNode(node);
    return [...range.getClientRects()].length > 0;
  };
  const texts = [...root.childNodes].filter(isDrawn).map((node) => node.innerText ?? node.data);
  for (const { shadowRoot } of root.querySelectorAll("*")) {
    if (shadowRoot) texts.push(visibleText(shadowRoot));
  }
  return texts.join("\n");
}

/**
 * Of a page that is too large for an outline, and of a long text file, the part of its text at the view
 * and how far to scroll for the next one, 0 at the end. Null for any other page. The text is spread
 * evenly over what `scroll` moves, so that scrolling as told skips nothing.
 */
export function readLargePage(scroll: typeof scrollPage, mostElements: number, length: number) {
  const { document } = window;
  const isFile = !/html|xml/.test(document.contentType);
  if (!isFile && document.getElementsByTagName("*").length <= mostElements) return null;
  const text = document.body?.innerText ?? "";
  const rest = text.length - length;
  if (rest <= 0) return isFile ? null : { text, dy: 0 };
  const { top, end } = scroll(0);
  const start = end && Math.floor((rest * top) / end);
  if (top >= end - 1) return { text: text.slice(start, start + length + 100), dy: 0 };
  const lineEnd = text.lastIndexOf("\n", start + length);
  const stop = lineEnd > start ? lineEnd : start + length;
  // One less, as the position is rounded.
  const dy = Math.floor((end * stop) / rest - top) - 1;
  return { text: text.slice(start, stop), dy: Math.min(dy, end - top) };
}

/**
 * Moves what a wheel over the middle of the view would move: the innermost element there that still can.
 * Without `dy`, by as much of it as is in view.
 */
export function scrollPage(dy?: number) {
  const { document, innerWidth, innerHeight } = window;
  const page = document.scrollingElement ?? document.documentElement;
  const scrolls = (element: PageNode) =>
    ["auto", "scroll"].includes(window.getComputedStyle(element).overflowY);
  const lengthOf = (element: PageNode) => element.scrollHeight - element.clientHeight;

  /** The innermost element in the middle, also of a component. */
  function middleOf(root: PageDocument): PageNode | null {
    const hit = root.elementFromPoint(innerWidth / 2, innerHeight / 2);
    return hit?.shadowRoot && hit !== root.host ? middleOf(hit.shadowRoot) : hit;
  }
  const scrollers: PageNode[] = [];
  for (let around = middleOf(document); around; ) {
    if (scrolls(around)) scrollers.push(around);
    around = around.assignedSlot ?? around.parentElement ?? around.getRootNode().host ?? null;
  }
  scrollers.push(page);

  let moved = 0;
  function moves(element: PageNode) {
    const before = element.scrollTop;
    // The height is 0 in a tab that has never been on screen.
    const screen = Math.min(element.clientHeight, innerHeight) || 800;
    element.scrollBy({ top: dy ?? screen, behavior: "instant" });
    moved = Math.round(element.scrollTop - before);
    return moved !== 0;
  }
  const longest = (one: PageNode, other: PageNode) =>
    lengthOf(other) > lengthOf(one) ? other : one;
  const scroller = scrollers.find(moves) ?? scrollers.reduce(longest);
  const goesOn = (element: PageNode) =>
    // The body's overflow belongs to the view.
    element !== document.body && scrolls(element) && element.scrollTop < lengthOf(element) - 1;
  return {
    moved,
    /** At the page's end, whether something else in it can be scrolled down. */
    partGoesOn:
      !moved && (dy ?? 1) > 0 && Array.from(document.getElementsByTagName("*")).some(goesOn),
    top: Math.round(scroller.scrollTop),
    end: lengthOf(scroller),
  };
}
