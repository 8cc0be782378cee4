// Works out how far a value of a page's script may hold what a member typed.
import type { AnyNode, CallExpression } from "acorn";
import { type Names, PASSES_ON } from "./names.ts";
import { lastName, memberName, methodCall, nameOf, UNKNOWN, type Value } from "./values.ts";

/** What a text may still hold. Only a value without any of it may become a part of code. */
export const TAG = 1;
export const DOUBLE_QUOTE = 2;
export const SINGLE_QUOTE = 4;
export const ANY_TEXT = 8;
const RAW = TAG | DOUBLE_QUOTE | SINGLE_QUOTE | ANY_TEXT;

/** A value's danger is that of all it is made `from`, without what is `removed` on the way. */
type Origin = { from?: Value[]; removed?: number; added?: number };

const HARMLESS: Origin = {};
/** The page's SDK and runtime see to it that such a text is no markup. */
const ID_NAME = /^(?:_?id|uid|uuid|key)$|Id$/;
const GIVES_NUMBERS = /^(?:length|size)$/;
const GLOBALS =
  /^(?:undefined|NaN|Infinity|Math|Date|Intl|Object|Array|JSON|Map|Set|String|crypto|performance|React|ReactDOM)$/;
const COLLECTIONS = /^(?:Array|Map|Set)$/;
const NUMBER_FUNCTIONS = /^(?:Number|parseInt|parseFloat|Boolean|isNaN|BigInt)$/;
/** Their result can't hold a text that they were given. */
const SAFE_METHODS =
  /^(?:to(?:Fixed|Precision|ISOString|LocaleDateString|LocaleTimeString|DateString)|get[A-Z]\w*(?:Date|Day|Month|Year|Hours|Minutes|Seconds|Time)|getTime|(?:last)?[iI]ndexOf|findIndex|includes|startsWith|endsWith|some|every|test|has|charCodeAt|codePointAt|localeCompare|createElement|createTextNode)$/;
const PICKS = /^(?:filter|find|findLast|sort|toSorted|some|every)$/;
const REPLACES = /^(?:map|flatMap|reduce|then)$/;

/** Their value is one of those that they are made from. */
const HANDS_ON =
  /^(?:Binding|Field|Identifier|(?:Member|Logical|Conditional|Assignment|Sequence|Await|Chain|Parenthesized)Expression)$/;
/** A page with more, such as one that holds a whole library, is judged by its objects as a whole. */
const MAX_FIELDS = 100_000;
/** A value may be made from its own fields, as in `node = node.next`. */
const MAX_DEPTH = 3;

const depthOf = (value: Value): number => (value.type === "Field" ? 1 + depthOf(value.object) : 0);

export type Danger = (value: AnyNode) => number;

/** In a moved page the runtime cleans all that is stored, so that an id may even become a part of code. */
export function createDanger(
  names: Names,
  { isCleaned, trustsSanitiser }: { isCleaned: boolean; trustsSanitiser: boolean },
): Danger {
  const stored = isCleaned ? ANY_TEXT : RAW;
  const dangers = new Map<Value, number>();

  function originOf(value: Value): Origin {
    switch (value.type) {
      case "Unknown":
        return { added: stored };
      case "Binding":
        return { from: value.sources };
      case "Identifier": {
        const binding = names.bindingOf(value);
        if (binding) return { from: [binding] };
        return GLOBALS.test(value.name) ? HARMLESS : { from: [UNKNOWN] };
      }
      case "ThisExpression":
        return { from: [UNKNOWN] };
      case "MemberExpression": {
        const binding = names.bindingOf(value);
        if (binding) return { from: [binding] };
        if (GIVES_NUMBERS.test(memberName(value))) return HARMLESS;
        const isId = ID_NAME.test(memberName(value));
        if (isId || memberName(value) === "createdAt") {
          return { from: [value.object], removed: isId && isCleaned ? RAW : RAW ^ ANY_TEXT };
        }
        // A browser writes an element's HTML with its texts escaped, but for quotes.
        const isHtml = /^(?:inner|outer)HTML$/.test(memberName(value));
        if (isHtml) return { from: [UNKNOWN], removed: TAG };
        return { from: [fieldOf(value.object, memberName(value))] };
      }
      case "Field":
        return originOfField(value.object, value.name);
      case "Entry":
        return { from: [value.of] };
      case "TemplateLiteral":
        return { from: value.expressions };
      case "TaggedTemplateExpression": {
        const own = names.functionsAt(value.tag);
        if (own.length > 0) return { from: own.flatMap(names.returnedBy) };
        return isEscapingTag(value.tag) ? HARMLESS : { from: value.quasi.expressions };
      }
      case "BinaryExpression":
        return value.operator === "+" ? { from: [value.left, value.right] as AnyNode[] } : HARMLESS;
      case "LogicalExpression":
        return { from: value.operator === "&&" ? [value.right] : [value.left, value.right] };
      case "ConditionalExpression":
        return { from: [value.consequent, value.alternate] };
      case "AssignmentExpression":
        return { from: [value.left, value.right] };
      case "SequenceExpression":
        return { from: value.expressions.slice(-1) };
      case "ArrayExpression":
        return { from: value.elements.filter((element) => element !== null) };
      case "ObjectExpression":
        return {
          from: value.properties.flatMap((one) => {
            if (one.type !== "Property") return one.argument;
            if (one.kind === "get") return names.returnedBy(one.value);
            return one.computed ? [one.key, one.value] : one.value;
          }),
        };
      case "SpreadElement":
      case "AwaitExpression":
      case "YieldExpression":
        return value.argument ? { from: [value.argument] } : HARMLESS;
      case "ChainExpression":
      case "ParenthesizedExpression":
        return { from: [value.expression] };
      case "NewExpression":
        if (isFormatter(value)) return HARMLESS;
        return { from: COLLECTIONS.test(lastName(value.callee)) ? value.arguments : [UNKNOWN] };
      case "CallExpression":
        return originOfResult(value);
      default:
        return HARMLESS;
    }
  }

  const fields = new Map<Value, Map<string, Value>>();
  let fieldCount = 0;

  function fieldOf(object: Value, written: string): Value {
    if (depthOf(object) === MAX_DEPTH) return object;
    // A loop's variable stands for the list, so an element's fields are looked for there.
    const name = /^\d+$/.test(written) ? "" : written;
    const known = fields.get(object) ?? new Map<string, Value>();
    const field = known.get(name) ?? { type: "Field", object, name };
    if (!known.has(name) && ++fieldCount > MAX_FIELDS) return object;
    fields.set(object, known.set(name, field));
    return field;
  }

  /** All that the object is made from, where its fields can't be told apart. */
  function originOfField(object: Value, name: string): Origin {
    const fieldsOf = ({ from = [], ...rest }: Origin) => ({
      ...rest,
      from: from.map((one) => fieldOf(one, name)),
    });
    if (object.type === "ObjectExpression") {
      return {
        from: object.properties.flatMap((one) => {
          if (one.type !== "Property") return fieldOf(one.argument, name);
          if (one.kind === "get") return names.returnedBy(one.value);
          const own = nameOf(one.key, one.computed);
          return !name || !own || /^\d+$/.test(own) || own === name ? one.value : [];
        }),
      };
    }
    if (names.isOwnMethod(object, name)) return HARMLESS;
    if (object.type === "CallExpression") {
      const { object: list, method } = methodCall(object.callee);
      if (names.functionsAt(object.callee).length > 0) return fieldsOf(originOf(object));
      if (PASSES_ON.test(method)) return { from: [fieldOf(list, name)] };
      const isMade = method === "reduce" || (name && REPLACES.test(method));
      return isMade ? fieldsOf(originOf(object)) : { from: [object] };
    }
    // A field's own fields are looked for in what it is made from, and not among the object's methods.
    if (/^(?:This|New)Expression$/.test(object.type)) return originOf(object);
    return HANDS_ON.test(object.type) ? fieldsOf(originOf(object)) : { from: [object] };
  }

  function originOfResult({ callee, arguments: given }: CallExpression): Origin {
    const own = names.functionsAt(callee);
    if (own.length > 0) {
      // A method is only known by its name, which an object from outside may have as well.
      const others = callee.type === "MemberExpression" ? [callee] : [];
      return { from: [...others, ...own.flatMap(names.returnedBy)] };
    }
    const { object, method } = methodCall(callee);
    const name = names.bindingOf(object) ? "" : lastName(object);
    if (!method) {
      if (NUMBER_FUNCTIONS.test(name)) return HARMLESS;
      if (name === "encodeURIComponent") return { from: given, removed: TAG | DOUBLE_QUOTE };
      return { from: name === "String" ? given : [object, ...given] };
    }
    if (SAFE_METHODS.test(method) || /^(?:Math|Date|crypto)$/.test(name)) return HARMLESS;
    if (isFormatter(object)) return HARMLESS;
    if (name === "DOMPurify" && method === "sanitize") {
      // A second argument is a configuration, which might let script through.
      return { from: given, removed: trustsSanitiser && given.length === 1 ? TAG : 0 };
    }
    if (method === "repeat") return { from: [object] };
    if (method === "get" && given.length === 1) return { from: [fieldOf(object, "")] };
    const results = PICKS.test(method)
      ? []
      : given.flatMap((one) => names.functionsAt(one).flatMap(names.returnedBy));
    if (REPLACES.test(method) && results.length > 0) return { from: [...results, ...given] };
    const removed = charactersReplaced(method, given) | charactersDivided(object, given);
    return { from: [object, ...given, ...results], removed };
  }

  /** `brivane.data.html`, perhaps under a name of the page's own. */
  const isEscapingTag = (tag: AnyNode) =>
    [tag, ...(names.bindingOf(tag)?.sources ?? [])].some(
      (one) => one.type === "MemberExpression" && memberName(one) === "html",
    );

  /** Dates and number formats make texts of their own. */
  function isFormatter(node: AnyNode): boolean {
    if (node.type === "NewExpression") {
      const { object, method } = methodCall(node.callee);
      return (
        object.type === "Identifier" &&
        (object.name === "Intl" || (object.name === "Date" && !method))
      );
    }
    const sources = names.bindingOf(node)?.sources ?? [];
    return (
      sources.length > 0 && sources.every((one) => one.type === "NewExpression" && isFormatter(one))
    );
  }

  /** The same for `text.split("<").join("&lt;")`. */
  function charactersDivided(parts: AnyNode, [put]: AnyNode[]): number {
    if (parts.type !== "CallExpression" || methodCall(parts.callee).method !== "split") return 0;
    return put ? charactersReplaced("replaceAll", [...parts.arguments.slice(0, 1), put]) : 0;
  }

  /** Which of the dangerous characters a `replace` leaves none of. */
  function charactersReplaced(method: string, [searched, put]: AnyNode[]): number {
    if (!/^replace(?:All)?$/.test(method)) return 0;
    const sources = searched && names.bindingOf(searched)?.sources;
    const literal = sources?.length === 1 ? sources[0] : searched;
    const pattern = literal?.type === "Literal" ? literal.value : undefined;
    const replacement = put?.type === "Literal" ? String(put.value) : "";
    const isReplaced = (char: string) => {
      if (replacement.includes(char)) return false;
      if (typeof pattern === "string") return method === "replaceAll" && pattern === char;
      return pattern instanceof RegExp && pattern.global && char.replace(pattern, "") === "";
    };
    return (
      (isReplaced("<") ? TAG : 0) |
      (isReplaced('"') ? DOUBLE_QUOTE : 0) |
      (isReplaced("'") ? SINGLE_QUOTE : 0)
    );
  }

  /** Values may be made from each other in a circle, so each one's danger is passed on until it rests. */
  function settle(start: Value) {
    const users = new Map<Value, { user: Value; removed: number }[]>();
    const changed: Value[] = [];
    const raise = (value: Value, danger: number) => {
      const before = dangers.get(value) ?? 0;
      if ((before | danger) === before) return;
      dangers.set(value, before | danger);
      changed.push(value);
    };
    const waiting = [start];
    dangers.set(start, 0);
    for (let value = waiting.pop(); value; value = waiting.pop()) {
      const { from = [], removed = 0, added = 0 } = originOf(value);
      raise(value, added);
      for (const source of from) {
        const known = dangers.get(source);
        const uses = users.get(source) ?? [];
        uses.push({ user: value, removed });
        users.set(source, uses);
        if (known === undefined) {
          dangers.set(source, 0);
          waiting.push(source);
        } else raise(value, known & ~removed);
      }
    }
    for (let value = changed.pop(); value; value = changed.pop()) {
      for (const { user, removed } of users.get(value) ?? []) {
        raise(user, (dangers.get(value) ?? 0) & ~removed);
      }
    }
  }

  return (value) => {
    if (!dangers.has(value)) settle(value);
    return dangers.get(value) ?? 0;
  };
}
