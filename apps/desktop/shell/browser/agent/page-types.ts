// The little of the DOM that the page functions use; the shell is checked without the DOM's types.
import type { Bounds } from "@ombrelay/types/desktop/native-views";

/** What a uid names: an element, or a text, which has only the first three members. */
export type PageNode = {
  nodeType: number;
  isConnected: boolean;
  parentElement: PageNode;
  /** Where a component shows it. */
  assignedSlot?: PageNode | null;
  shadowRoot?: PageDocument | null;
  localName: string;
  innerText?: string;
  /** Of a text. */
  data?: string;
  isContentEditable: boolean;
  ownerDocument: PageDocument;
  getRootNode(): PageDocument;
  getAttribute(name: string): string | null;
  matches(selector: string): boolean;
  closest(selector: string): PageNode | null;
  querySelector(selector: string): PageNode | null;
  contains(other: PageNode | null): boolean;
  /** Of an editor that draws its text itself. */
  editContext?: { text: string } | null;
  cloneNode(): PageNode;
  dispatchEvent(event: Event): boolean;
  click(): void;
  focus(): void;

  clientLeft: number;
  clientTop: number;
  offsetWidth: number;
  offsetHeight: number;
  getBoundingClientRect(): Bounds;
  scrollTop: number;
  scrollHeight: number;
  clientHeight: number;
  scrollIntoView(options: object): void;
  scrollBy(options: object): void;

  // Of fields, labels and lists.
  type?: string;
  value?: string;
  readOnly?: boolean;
  selected?: boolean;
  select(): void;
  control?: PageNode | null;
  labels?: Iterable<PageNode> | null;
  options: Iterable<PageOption>;
  selectedOptions: Iterable<PageOption>;
};

export type PageOption = PageNode & { text: string; value: string; selected: boolean };

/** A document, or a shadow root, which has a host. */
export type PageDocument = {
  host?: PageNode;
  childNodes: Iterable<PageNode>;
  querySelectorAll(selector: string): Iterable<PageNode>;
  activeElement: PageNode | null;
  scrollingElement: PageNode | null;
  documentElement: PageNode;
  body: PageNode | null;
  contentType: string;
  getElementsByTagName(name: string): ArrayLike<PageNode>;
  elementFromPoint(x: number, y: number): PageNode | null;
  createTreeWalker(
    root: PageNode,
    whatToShow: number,
    filter: (node: PageNode) => number,
  ): { nextNode(): PageNode | null };
  getSelection(): { selectAllChildren(node: PageNode): void } | null;
  execCommand(name: "delete" | "insertLineBreak"): void;
  execCommand(name: "insertText", showUi: false, text: string): void;
  dispatchEvent(event: Event): void;
};

type PageRange = {
  selectNode(node: PageNode): void;
  getClientRects(): Iterable<Bounds>;
};

export type PageGlobal = {
  Range: new () => PageRange;
  HTMLInputElement: { prototype: object };
  DataTransfer: new () => { setData(type: string, data: string): void };
  ClipboardEvent: new (type: string, options: object) => Event;
  document: PageDocument;
  getSelection(): { modify(...how: ["move", "forward", "documentboundary"]): void } | null;
  innerWidth: number;
  innerHeight: number;
  getComputedStyle(
    element: PageNode,
  ): Record<"overflowY" | "pointerEvents" | "paddingLeft" | "paddingTop", string>;
};
