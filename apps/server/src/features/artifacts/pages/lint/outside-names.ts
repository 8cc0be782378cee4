// The names that a page's scripts use but don't declare: what the browser has, and the components and
// hooks whose import was forgotten.
import { fieldsOf } from "@ombrelay/foundation/values/plain-object";
import type { AnyNode } from "acorn";
import { parseScript } from "../parse-script.ts";
import { childrenOf, lastName, memberName } from "./flow/values.ts";

/**
 * Each as it is written: "alert", "new Function", "d3.csv", or "<Icon" for a component. A name that one script
 * declares counts as declared in all of them.
 */
export function outsideNames(scripts: readonly string[]): string[] {
  const used = new Set<string>();
  const declared = new Set<string>();
  for (const code of scripts) {
    const program = parseScript(code);
    const waiting: [node: AnyNode, isDeclaration: boolean][] = program ? [[program, false]] : [];
    for (let next = waiting.pop(); next; next = waiting.pop()) {
      const [node, isDeclaration] = next;
      (isDeclaration ? declared : used).add(nameWritten(node));
      const { id, params, local, param, left, key, property, computed } = fieldsOf(node);
      const declarations = [id, local, param].concat(params);
      if (node.type === "AssignmentExpression" && nameWritten(node.left)) declarations.push(left);
      for (const child of childrenOf(node)) {
        // A field's name is no variable.
        if (computed === false && (child === key || child === property)) continue;
        waiting.push([child, isDeclaration || declarations.includes(child)]);
      }
    }
  }
  return [...used].filter((name) => name && !declared.has(name.replace(/^(?:new |<)/, "")));
}

function nameWritten(node: AnyNode): string {
  if (node.type === "Identifier") return node.name;
  if (node.type === "MemberExpression") {
    const owner = lastName(node.object);
    if (owner === "d3") return `d3.${memberName(node)}`;
    return /^(?:window|globalThis)$/.test(owner) ? memberName(node) : "";
  }
  if (node.type === "NewExpression") return `new ${lastName(node.callee)}`;
  if (isComponentTag(node)) return `<${node.name.name}`;
  // A type, as in useState<string>(""), is read as a comparison with a variable.
  const isType = node.type === "BinaryExpression" && /^use[A-Z]/.test(lastName(node.left));
  return isType ? `<${lastName(node.right)}` : "";
}

/** The parser's types don't know components' markup. */
const isComponentTag = (node: object): node is { name: { name: string } } =>
  "type" in node &&
  node.type === "JSXOpeningElement" &&
  "name" in node &&
  /^[A-Z]/.test(String(fieldsOf(node.name)["name"]));
