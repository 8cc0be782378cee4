// Components and hooks that a component file uses without importing them. The compiler takes such a name
// for a global, and the published page stays blank.
import { fieldsOf } from "@ombrelay/foundation/values/plain-object";
import type { AnyNode, Identifier } from "acorn";
import { parseScript } from "../parse-script.ts";
import { childrenOf } from "./flow/names.ts";

/** Every other mention of a name, in whatever role, counts as its declaration. */
export function missingNames(code: string): string[] {
  const used = new Set<string>();
  const mentioned = new Set<string>();
  const uses = new Set<AnyNode>();
  const use = (identifier: Identifier) => {
    used.add(identifier.name);
    uses.add(identifier);
  };
  const program = parseScript(code);
  const waiting: AnyNode[] = program ? [program] : [];
  for (let node = waiting.pop(); node; node = waiting.pop()) {
    if (isComponentTag(node)) used.add(node.name.name);
    if (node.type === "CallExpression" && isHook(node.callee)) use(node.callee);
    // A type, as in useState<string>(""), is read as a comparison with a variable.
    if (node.type === "BinaryExpression" && isHook(node.left) && node.right.type === "Identifier")
      use(node.right);
    if (node.type === "Identifier" && !uses.has(node)) mentioned.add(node.name);
    for (const child of childrenOf(node)) waiting.push(child);
  }
  return [...used.difference(mentioned)];
}

/** The parser's types don't know components' markup. */
const isComponentTag = (node: object): node is { name: { name: string } } =>
  "type" in node &&
  node.type === "JSXOpeningElement" &&
  "name" in node &&
  /^[A-Z]/.test(String(fieldsOf(node.name)["name"]));

const isHook = (node: AnyNode): node is Identifier =>
  node.type === "Identifier" && /^use[A-Z]/.test(node.name);
