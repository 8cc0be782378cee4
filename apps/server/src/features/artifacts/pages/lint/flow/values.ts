// The values that a page's scripts work with, as the nodes that write them, and what those nodes say.
import type {
  AnyNode,
  ArrowFunctionExpression,
  FunctionDeclaration,
  FunctionExpression,
  MemberExpression,
} from "acorn";

/** A name, with all that the scripts ever put into it. */
export type Binding = { type: "Binding"; sources: Value[] };
/** What a script is handed from outside. */
export const UNKNOWN = { type: "Unknown" } as const;
/** One of the pairs that `Object.entries` makes of an object. */
type Entry = { type: "Entry"; of: Value };
/** What stands in an object's field of that name, or in any when the name is empty. */
type Field = { type: "Field"; object: Value; name: string };
export type Value = AnyNode | Binding | Entry | Field | typeof UNKNOWN;

export const anyField = (object: Value): Field => ({ type: "Field", object, name: "" });

/** A node that no script holds. */
export const made = (type: AnyNode["type"], parts: object) => ({ type, ...parts }) as AnyNode;

/** As if the script had written `source.key`. */
export const fieldOf = (source: Value, property: AnyNode, computed: boolean) =>
  ({ type: "MemberExpression", object: source, property, computed }) as MemberExpression;

export type FunctionNode = FunctionDeclaration | FunctionExpression | ArrowFunctionExpression;

export const isFunction = (value: Value): value is FunctionNode =>
  /^(?:FunctionDeclaration|FunctionExpression|ArrowFunctionExpression)$/.test(value.type);

export const isNewMap = (value: Value): boolean =>
  value.type === "NewExpression" && lastName(value.callee) === "Map";

/** Without what doesn't change an expression's value. */
export function unwrapped(node: AnyNode): AnyNode {
  if (node.type === "ChainExpression" || node.type === "ParenthesizedExpression") {
    return unwrapped(node.expression);
  }
  return node.type === "AwaitExpression" ? unwrapped(node.argument) : node;
}

/** The name of a property, unless the script works it out. */
export function nameOf(key: AnyNode, computed: boolean): string {
  if (key.type === "Literal") return String(key.value);
  return key.type === "Identifier" && !computed ? key.name : "";
}

export const memberName = (node: AnyNode): string =>
  node.type === "MemberExpression" ? nameOf(node.property, node.computed) : "";

/** The last name of a path such as `window.document`. */
export const lastName = (node: AnyNode): string =>
  node.type === "Identifier" ? node.name : memberName(unwrapped(node));

/** A plain call counts as a method of the function itself. */
export function methodCall(callee: AnyNode) {
  const plain = unwrapped(callee);
  return plain.type === "MemberExpression"
    ? { object: unwrapped(plain.object), method: memberName(plain) }
    : { object: plain, method: "" };
}

export function* childrenOf(node: AnyNode): Generator<AnyNode> {
  for (const value of Object.values(node)) {
    for (const child of Array.isArray(value) ? value : [value]) {
      if (typeof child?.type === "string") yield child;
    }
  }
}
