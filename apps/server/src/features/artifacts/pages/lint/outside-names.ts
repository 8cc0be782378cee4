// The names that a page's scripts use but don't declare: what the browser has, and the components and
// hooks whose import was forgotten.
import { fieldsOf } from "@ombrelay/foundation/values/plain-object";
import type { AnyNode, Program } from "acorn";
import { isFixed, lastName, memberName, parseScript, sourceOf } from "../parse-script.ts";

/**
 * Each as it is written: "alert", "new Function", "d3.csv", or "<Icon" for a component. A name that one script
 * declares counts as declared in all of them, but what is read from `window` is still the browser's.
 */
export function outsideNames(scripts: readonly string[]): string[] {
  const used = new Set<string>();
  const declared = new Set<string>();
  for (const code of scripts) {
    const program = parseScript(code);
    for (const [node, isDeclaration] of program ? nodesOf(program) : []) {
      const name = nameWritten(node);
      if (isDeclaration) declared.add(name).add(withoutWindow(name));
      else used.add(name);
    }
  }
  return [...used]
    .filter((name) => name && !declared.has(name.replace(/^(?:new |<)/, "")))
    .map(withoutWindow);
}

const withoutWindow = (name: string) => name.replace("window.", "");

/** The fields of nodes in which a name is declared. */
const DECLARING = new Set(["id", "local", "param", "params"]);

/** All nodes of a script, but for the fields' names, and whether each stands where a name gets its value. */
export function* nodesOf(program: Program): Generator<[node: AnyNode, isDeclaration: boolean]> {
  const waiting: [node: AnyNode, isDeclaration: boolean][] = [[program, false]];
  for (let next = waiting.pop(); next; next = waiting.pop()) {
    yield next;
    const [node, isDeclaration] = next;
    const assigned = node.type === "AssignmentExpression" && nameWritten(node.left) && node.left;
    const isNamed = "computed" in node && !node.computed;
    // Of a whole library, a list of each node's fields would take most of the time.
    for (const field in node) {
      const value = fieldsOf(node)[field];
      // A field's name is no variable.
      if (typeof value !== "object" || (isNamed && /^(?:key|property)$/.test(field))) continue;
      const declares = isDeclaration || DECLARING.has(field) || value === assigned;
      for (const child of Array.isArray(value) ? value : [value]) {
        if (typeof child?.type === "string") waiting.push([child, declares]);
      }
    }
  }
}

function nameWritten(node: AnyNode): string {
  if (node.type === "Identifier") return node.name;
  if (node.type === "MemberExpression") {
    const owner = lastName(node.object);
    if (owner === "d3") return `d3.${memberName(node)}`;
    return /^(?:window|globalThis)$/.test(owner) ? `window.${memberName(node)}` : "";
  }
  if (node.type === "NewExpression") return `new ${lastName(node.callee)}`;
  if (node.type === "CallExpression" && nameWritten(node.callee) === "Function") {
    return isLastResort(node.arguments.at(-1)) ? "" : "new Function";
  }
  if (isComponentTag(node)) return `<${node.name.name}`;
  // A type, as in useState<string>(""), is read as a comparison with a variable.
  const isType = node.type === "BinaryExpression" && /^use[A-Z]/.test(lastName(node.left));
  return isType ? `<${lastName(node.right)}` : "";
}

/** Libraries hold Function("return this") and the like for old browsers and for Node. */
const isLastResort = (code?: AnyNode) =>
  !code || isFixed(code) || /^.return (?:function|new|require)\b/.test(sourceOf(code));

/** The parser's types don't know components' markup. */
const isComponentTag = (node: object): node is { name: { name: string } } =>
  "type" in node &&
  node.type === "JSXOpeningElement" &&
  "name" in node &&
  /^[A-Z]/.test(String(fieldsOf(node.name)["name"]));
