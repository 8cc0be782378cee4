// Turns a page's accessibility tree into the numbered outline that the agent reads.
import { shortened } from "@ombrelay/foundation/values/cut";
import { shownName } from "@ombrelay/types/shown-text";
import type { Protocol } from "devtools-protocol";
import { pageWords, withoutLayoutMarks } from "./page-words.ts";

export type AXNode = Protocol.Accessibility.AXNode;

/** Left out when they have neither a name nor a value. */
const WRAPPER_ROLES: ReadonlySet<string> = new Set(["generic", "none", "strong", "emphasis"]);
/** Shown only when they say something that the element around them doesn't. */
const TEXT_ROLES: ReadonlySet<string> = new Set(["StaticText", "LineBreak"]);

/**
 * Without them the agent would untick a box that it is asked to tick, and not see which field a
 * form's "Please match the requested format" is about. An empty field that must be filled in doesn't
 * count as invalid.
 */
const STATES = new Set([
  "checked",
  "pressed",
  "selected",
  "expanded",
  "disabled",
  "invalid",
  "required",
]);

/** An editor's value is its whole text, which the lines below it say, too. */
const LONGEST_VALUE = 2000;

export type Frame = {
  /** The root comes first. */
  axNodes: AXNode[];
  sessionId?: string;
  /** That of an embedded frame is in the layout of its session's outermost one. */
  layout?: Protocol.DOMSnapshot.CaptureSnapshotResponse;
  /** The embedded frames, by the node that holds each. */
  frames: Map<AXNode, Frame>;
};

/** What a uid stands for. */
export type UidRecord = {
  backendNodeId?: number;
  name: string;
  sessionId?: string;
  /** The page or a frame as a whole, which is no element. */
  isWholePage?: boolean;
  /** The element that embeds its frame; none in the page's own frame. */
  holder?: UidRecord;
};

/** One line of the outline. Its uid is its place in the whole outline, counted from 1. */
export type Line = UidRecord & { uid: number; depth: number; text: string };

export function outlineOf(page: Frame): Line[] {
  const lines: Line[] = [];

  function walkFrame(frame: Frame, rootDepth: number, holder?: UidRecord) {
    const { axNodes, sessionId, frames } = frame;
    const byId = new Map(axNodes.map((node) => [node.nodeId, node]));
    const namingLabels = namingLabelsOf(axNodes);

    /**
     * A text that the style sheet adds, such as an icon font's letter, has no node. It stands in a
     * pseudo-element, and a click on it is one on the element around that.
     */
    function elementOf({ backendDOMNodeId, parentId = "" }: AXNode) {
      const holder = byId.get(byId.get(parentId)?.parentId ?? "");
      return backendDOMNodeId ?? holder?.backendDOMNodeId;
    }

    /**
     * `said` holds the name and the value of the nearest element above that has one; null inside a
     * label that names a field. `tooltipAbove` is that of the wrappers around the node, or of the
     * element around its text.
     */
    function visit(
      node: AXNode | undefined,
      depth: number,
      said: string[] | null,
      tooltipAbove = "",
    ) {
      if (!node) return;
      const role = textOf(node.role);
      const isWrapper = node.ignored || WRAPPER_ROLES.has(role);
      const hasTooltipAbove = isWrapper || TEXT_ROLES.has(role);
      const tooltip = textOf(node.description) || (hasTooltipAbove ? tooltipAbove : "");
      const name = withIconsNamed(textOf(node.name), tooltip);
      const value = shortened(textOf(node.value), LONGEST_VALUE);
      const backendNodeId = elementOf(node);
      const words = name.trim();
      if (role === "InlineTextBox") return;
      if (TEXT_ROLES.has(role) && (!words || !said || said.includes(words))) return;

      // Such a label's words show as the name of its field.
      const isNamingLabel = role === "LabelText" && namingLabels.has(backendNodeId);
      const isEditor = WRAPPER_ROLES.has(role) && isOwnEditor(node);
      const isShown = !isNamingLabel && (name !== "" || value !== "" || !isWrapper || isEditor);
      if (isShown) {
        const [title, content] = [shownName(withoutLayoutMarks(name)), shownName(value)];
        const hint = value.trim() ? "" : placeholderOf(node);
        const placeholder = name.includes(hint) ? "" : ` placeholder="${pageWords(hint)}"`;
        const shown = `${role}${title && ` "${title}"`}${content && ` value="${content}"`}${placeholder}`;
        const uid = lines.length + 1;
        const states = `${isEditor ? " editable=true" : ""}${statesOf(node)}`;
        const text = `${"  ".repeat(depth)}[${uid}] ${shown}${states}`;
        const isWholePage = node === axNodes[0];
        lines.push({ uid, backendNodeId, name, sessionId, isWholePage, holder, depth, text });
      }

      const below = isShown ? depth + 1 : depth;
      const saysSomething = words !== "" || value !== "";
      const saidBelow = isNamingLabel ? null : saysSomething ? [words, value.trim()] : said;
      const embedded = frames.get(node);
      if (embedded) walkFrame(embedded, below, { backendNodeId, name, sessionId, holder });
      for (const id of node.childIds ?? []) visit(byId.get(id), below, saidBelow, tooltip);
    }
    visit(axNodes[0], rootDepth, []);
  }

  walkFrame(page, 0);
  return lines;
}

const textOf = (field?: Protocol.Accessibility.AXValue) => String(field?.value ?? "");

/** The tree has it only among what the field's name could have been taken from. */
const placeholderOf = ({ name }: AXNode) => {
  const source = name?.sources?.find(({ type, value }) => type === "placeholder" && value);
  return textOf(source?.attributeValue).trim();
};

/** An icon font draws pictures for letters without a meaning. Only the tooltip says what they stand for. */
function withIconsNamed(name: string, tooltip: string) {
  const words = name.replace(/\p{Co}/gu, "").trim();
  if (words === name.trim()) return name;
  if (!tooltip) return words || name;
  return tooltip.includes(words) ? tooltip : `${tooltip} ${words}`;
}

/** Many pages give the box for a comment neither a role nor a label. What is in it can't be focused. */
const isOwnEditor = ({ properties = [] }: AXNode) =>
  ["focusable", "editable"].every((wanted) => properties.some(({ name }) => name === wanted));

/** Of what isn't so, only an empty box is told. */
const statesOf = ({ properties = [] }: AXNode) =>
  properties
    .map(({ name, value }) => ({ name, state: String(value.value) }))
    .filter(({ name, state }) => STATES.has(name) && (state !== "false" || name === "checked"))
    .map(({ name, state }) => ` ${name}=${state}`)
    .join("");

function namingLabelsOf(nodes: AXNode[]): Set<number | undefined> {
  const related = nodes
    .flatMap(({ properties = [] }) => properties.filter(({ name }) => name === "labelledby"))
    .flatMap(({ value }) => value.relatedNodes ?? []);
  return new Set(related.map(({ backendDOMNodeId }) => backendDOMNodeId));
}
