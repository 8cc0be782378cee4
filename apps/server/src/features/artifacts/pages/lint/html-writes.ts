// Finds where a script writes HTML that could hold what a member typed. No value is followed: one is
// safe only if that can be seen where it is written.
import type { AnyNode } from "acorn";
import { isFixed, lastName, memberName, nameOf, parseScript, sourceOf } from "../parse-script.ts";
import { nodesOf } from "./outside-names.ts";

/** Whether assigned, or handed over as an object's field or a component's attribute. */
const HTML_PROPERTIES = /^(?:innerHTML|outerHTML|dangerouslySetInnerHTML|srcdoc)$/i;

/** From the method to the position of the HTML among its arguments. */
const HTML_METHODS = new Map([
  ["insertAdjacentHTML", 1],
  ["setHTMLUnsafe", 0],
  ["createContextualFragment", 0],
  ["parseFromString", 0],
  // Of D3, and of other libraries that select elements.
  ["html", 0],
]);

const SDK = /^(?:window\.)?brivane(?:\??\.data(?:\.html)?)?$/;
const TEMPLATE = /^(?:window\.)?brivane\??\.data\.html$/;
const SANITISER = /^(?:window\.)?DOMPurify\.sanitize$/;

/** The code of each write whose value isn't safe. */
export function unsafeHtmlWrites(code: string, trustsSanitiser: boolean): string[] {
  const program = parseScript(code);
  if (!program) return Array.from(code.matchAll(UNSAFE_IN_TEXT), ([found]) => found);

  const writes: { node: AnyNode; values: AnyNode[] }[] = [];
  const declared = new Map<string, number>();
  const ofSdk = new Map<string, string[]>();
  for (const [node, isDeclaration] of nodesOf(program)) {
    const values = writtenBy(node);
    if (values.length > 0) writes.push({ node, values });
    if (isDeclaration && node.type === "Identifier") {
      declared.set(node.name, (declared.get(node.name) ?? 0) + 1);
    }
    for (const [name, source] of sdkNames(node)) {
      ofSdk.set(name, [...(ofSdk.get(name) ?? []), source]);
    }
  }
  /** With `html` written out after `const { html } = brivane.data`, unless it has another meaning, too. */
  const inFull = (path: string) =>
    path.replace(/^[\w$]+/, (name) => {
      const sources = ofSdk.get(name) ?? [];
      return (sources.length === declared.get(name) && sources[0]) || name;
    });

  /** Whether it is, as a whole, a fixed text, an SDK template or a sanitiser's result. */
  function isSafe(value: AnyNode): boolean {
    switch (value.type) {
      case "TaggedTemplateExpression":
        return TEMPLATE.test(inFull(sourceOf(value.tag)));
      case "CallExpression": {
        // A second argument is a configuration, which might let script through.
        const isWhole =
          value.arguments.length === 1 && value.arguments[0]?.type !== "SpreadElement";
        return trustsSanitiser && isWhole && SANITISER.test(sourceOf(value.callee));
      }
      case "ConditionalExpression":
        return isSafe(value.consequent) && isSafe(value.alternate);
      // As in dangerouslySetInnerHTML={{ __html: "" }}
      case "ObjectExpression":
        return value.properties.every((one) => one.type === "Property" && isSafe(one.value));
      default:
        return isFixed(value);
    }
  }
  const unsafe = writes.filter(({ values }) => !values.every(isSafe));
  return unsafe.map(({ node }) => sourceOf(node)).reverse(); // The walk went from the last to the first.
}

/** The values that a node puts on the page as HTML. */
function writtenBy(node: AnyNode): AnyNode[] {
  if (node.type === "AssignmentExpression") {
    return HTML_PROPERTIES.test(memberName(node.left)) ? [node.right] : [];
  }
  if (node.type === "ObjectExpression") {
    return node.properties.flatMap((one) =>
      one.type === "Property" && HTML_PROPERTIES.test(nameOf(one.key, one.computed))
        ? one.value
        : [],
    );
  }
  if (isComponentAttribute(node)) {
    const value = HTML_PROPERTIES.test(node.name.name) && node.value?.expression;
    return value ? [value] : [];
  }
  if (node.type !== "CallExpression" || node.callee.type !== "MemberExpression") return [];
  const [first, second] = node.arguments;
  const method = memberName(node.callee);
  if (/^write(?:ln)?$/.test(method)) {
    return lastName(node.callee.object) === "document" ? node.arguments : [];
  }
  if (method === "setAttribute" && first && second) {
    const attribute = nameOf(first, true);
    // A handler is code, in which not even the SDK's template makes a value safe.
    if (/^on/i.test(attribute)) return isFixed(second) ? [] : [node];
    return HTML_PROPERTIES.test(attribute) ? [second] : [];
  }
  const position = HTML_METHODS.get(method);
  return position === undefined ? [] : node.arguments.slice(position, position + 1);
}

/** The parser's types don't know components' markup. */
const isComponentAttribute = (
  node: object,
): node is { name: { name: string }; value?: { expression?: AnyNode } } =>
  "type" in node && node.type === "JSXAttribute";

/** The names that a declaration takes from the page SDK, and what each stands for. */
function sdkNames(node: AnyNode): [name: string, source: string][] {
  if (node.type !== "VariableDeclarator" || !node.init) return [];
  const source = sourceOf(node.init);
  if (!SDK.test(source)) return [];
  if (node.id.type === "Identifier") return [[node.id.name, source]];
  return node.id.type !== "ObjectPattern"
    ? []
    : node.id.properties.flatMap((one) =>
        one.type === "Property" && one.value.type === "Identifier"
          ? [[one.value.name, `${source}.${nameOf(one.key, one.computed)}`]]
          : [],
      );
}

/** For a script that can't be parsed. */
const WRITE_IN_TEXT =
  /\b(?:(?:inner|outer)HTML\s*\+?=(?!=)|insertAdjacentHTML\s*\([^,)]{0,99},|document\.write(?:ln)?\s*\(|dangerouslySetInnerHTML\s*[=:])/;
const SAFE_IN_TEXT =
  /(?:[\s{]*__html\s*:)?\s*(?:(?:window\.)?brivane\.data\.html\s*`|(?:"(?:\\.|[^"\\\n])*"|'(?:\\.|[^'\\\n])*'|`(?:\\.|[^`\\$]|\$(?!\{))*`)(?!\s*[+.]))/;
const UNSAFE_IN_TEXT = new RegExp(`${WRITE_IN_TEXT.source}(?!${SAFE_IN_TEXT.source})`, "g");
