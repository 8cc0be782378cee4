// Whether scripts put HTML on the page in which a text that a member typed could run as code.
import type { AnyNode } from "acorn";
import { sourceOf } from "../parse-script.ts";
import { ANY_TEXT, createDanger, DOUBLE_QUOTE, SINGLE_QUOTE, TAG } from "./flow/danger.ts";
import { createHtmlReader, type Place } from "./flow/html-places.ts";
import type { Names } from "./flow/names.ts";
import { lastName, memberName, methodCall, nameOf } from "./flow/values.ts";

/** What a value may not hold where it stands. */
const FORBIDDEN: Record<Place, number> = {
  text: TAG,
  '"': DOUBLE_QUOTE,
  "'": SINGLE_QUOTE,
  handler: ANY_TEXT,
  script: ANY_TEXT,
};

const HTML_PROPERTIES = new Map<string, Place>([
  ["innerHTML", "text"],
  ["outerHTML", "text"],
  ["__html", "text"],
  ["dangerouslySetInnerHTML", "text"],
  ["srcdoc", "script"],
  ["srcDoc", "script"],
]);

/** From the method to the position of the HTML among its arguments. */
const HTML_METHODS = new Map([
  ["insertAdjacentHTML", 1],
  ["createContextualFragment", 0],
  ["setHTMLUnsafe", 0],
  ["parseFromString", 0],
  // Of libraries that select elements.
  ["html", 0],
]);

const MOST_TOLD = 20;

type Written = { value: AnyNode | undefined; place: Place };

export type UnsafeValue = { source: string; isInCode: boolean };

/**
 * The values in which a member's text could run, and whether they stand in code. With `isCleaned`, the page's runtime takes out of stored texts what could end an attribute or
 * begin a tag.
 */
export function findUnsafeHtml(names: Names, { isCleaned = false } = {}): UnsafeValue[] {
  const dangerOf = createDanger(names, {
    isCleaned,
    trustsSanitiser: !names.nodes.some(weakensSanitiser),
  });
  const unsafeIn = (written: Written[]) =>
    written.flatMap(({ value, place }) => {
      if (!value || (dangerOf(value) & FORBIDDEN[place]) === 0) return [];
      return { source: sourceOf(value), isInCode: FORBIDDEN[place] === ANY_TEXT };
    });

  const joined = new Set<AnyNode>();
  const wholes: UnsafeValue[] = [];
  const parts: UnsafeValue[] = [];
  for (const node of names.nodes) {
    if (node.type === "TaggedTemplateExpression") joined.add(node.quasi);
    wholes.push(...unsafeIn(writtenBy(node)));
    if (!joined.has(node)) parts.push(...unsafeIn(joinedBy(node, joined)));
  }
  // A text is unsafe for the parts that it is made of, so only those are told.
  const found = (parts.length > 0 ? parts : wholes)
    .sort((one, two) => one.source.length - two.source.length)
    .slice(0, MOST_TOLD);
  return found.filter(
    ({ source }, at) =>
      found.findIndex((one) => one.source === source) === at &&
      !found.some((one) => one.source !== source && source.includes(one.source)),
  );
}

const weakensSanitiser = (node: AnyNode) =>
  /^(?:setConfig|addHook)$/.test(memberName(node)) &&
  lastName(methodCall(node).object) === "DOMPurify";

/** What a node puts on the page as HTML. */
function writtenBy(node: AnyNode): Written[] {
  if (node.type === "AssignmentExpression") return writtenTo(memberName(node.left), node.right);
  if (node.type === "Property") return writtenTo(nameOf(node.key, node.computed), node.value);
  if (isComponentAttribute(node)) return writtenTo(node.name.name, node.value?.expression);
  if (node.type !== "CallExpression") return [];
  const { object, method } = methodCall(node.callee);
  const given: AnyNode[] = node.arguments;
  const [first, second, third] = given;
  const firstText = first?.type === "Literal" ? String(first.value) : "";
  if (/^write(?:ln)?$/.test(method) && lastName(object) === "document") {
    return given.map((value) => ({ value, place: "text" }));
  }
  if (method === "setAttribute" && /^(?:on|srcdoc$)/i.test(firstText)) {
    return [{ value: second, place: /^on/i.test(firstText) ? "handler" : "script" }];
  }
  if (method === "execCommand" && firstText === "insertHTML")
    return [{ value: third, place: "text" }];
  const position = HTML_METHODS.get(method);
  return position === undefined ? [] : [{ value: given[position], place: "text" }];
}

/** The parser's types don't know components' markup. */
const isComponentAttribute = (
  node: object,
): node is { name: { name: string }; value?: { expression?: AnyNode } } =>
  "type" in node && node.type === "JSXAttribute";

function writtenTo(property: string, value: AnyNode | undefined): Written[] {
  const place = HTML_PROPERTIES.get(property);
  return place ? [{ value, place }] : [];
}

/**
 * The values that a template, or texts joined by "+", put between pieces of HTML. It doesn't matter
 * where the result goes. The parts that are joined themselves are added to `joined`.
 */
function joinedBy(node: AnyNode, joined: Set<AnyNode>): Written[] {
  const pieces = [...piecesOf(node, joined)];
  if (!pieces.some((piece) => typeof piece === "string" && /<\/?[a-z!]/i.test(piece))) return [];
  const html = createHtmlReader();
  return pieces.flatMap((piece) => {
    if (typeof piece !== "string") return { value: piece, place: html.readValue() };
    html.readText(piece);
    return [];
  });
}

function* piecesOf(whole: AnyNode, joined: Set<AnyNode>): Generator<string | AnyNode> {
  if (whole.type !== "TemplateLiteral" && whole.type !== "BinaryExpression") return;
  const waiting: (string | AnyNode)[] = [whole];
  for (let piece = waiting.pop(); piece !== undefined; piece = waiting.pop()) {
    if (typeof piece === "string") {
      yield piece;
    } else if (piece.type === "Literal" && typeof piece.value === "string") {
      yield piece.value;
    } else if (piece.type === "BinaryExpression" && piece.operator === "+") {
      joined.add(piece);
      waiting.push(piece.right, piece.left as AnyNode);
    } else if (piece.type === "TemplateLiteral") {
      joined.add(piece);
      const { quasis, expressions } = piece;
      const parts = quasis.flatMap(({ value }, at) => [value.cooked ?? "", expressions[at] ?? ""]);
      waiting.push(...parts.reverse());
    } else yield piece;
  }
}
