// Finds what each name in a page's scripts may stand for, and which values reach a function's
// parameters.
import type { AnyNode, CallExpression, Identifier, Program } from "acorn";
import {
  anyField,
  type Binding,
  childrenOf,
  type FunctionNode,
  fieldOf,
  isFunction,
  isNewMap,
  lastName,
  made,
  memberName,
  methodCall,
  nameOf,
  UNKNOWN,
  unwrapped,
  type Value,
} from "./values.ts";

/**
 * Name lookup climbs the chain of scopes by `parent`. A page's global scope has the files' shared
 * one as its parent, so a page sees the files' names while two pages never meet.
 */
type Scope = {
  names: Map<string, Binding>;
  parent?: Scope | undefined;
  /**
   * Tells where a `var` lands. Global scopes count as functions too, so the climb in functionScope
   * comes to rest there.
   */
  isFunction: boolean;
  /** Only a page's global scope has them: functions by the names of the fields that hold them. */
  methods?: Map<string, FunctionNode[]>;
};

const globalScope = (parent?: Scope): Scope => ({
  names: new Map(),
  methods: new Map(),
  isFunction: true,
  parent,
});

const GLOBAL_OBJECTS = ["window", "globalThis", "self"];
/**
 * What these methods are given becomes part of what they are called on, so a call of one is noted
 * as a change of that object.
 */
const ADDERS = ["push", "unshift", "splice", "set", "add", "fill", "append"];
/** They hand their function what they are called on, the first ones with its position. */
const ITERATORS = /^(?:map|flatMap|forEach|filter|find\w*|some|every|from)$/;
const OTHER_CALLERS = /^(?:sort|toSorted|then|replace|replaceAll)$/;
/** They return elements of what they are called on. */
export const PASSES_ON = /^(?:filter|find|findLast|at|slice|sort|toSorted|reverse|toReversed)$/;

export type Names = ReturnType<typeof readNames>;

/** The scripts of each page see those of files, which any page may load, but not one another's. */
export function readNames([files = [], ...pages]: readonly Program[][]) {
  // The work goes in steps whose order matters: reading the trees notes declarations, calls, loops
  // and changes; then the changes are put into the bindings, then the loops' variables, and last
  // the functions' parameters. Names are hoisted and scripts fill each other's, so nothing is
  // resolved before all trees are read.
  const shared = globalScope();
  // Holds the nodes that were read. A node put together by `made` has no scope here, so bindingOf
  // finds nothing for it.
  const scopes = new Map<AnyNode, Scope>();
  const functions = new Map<AnyNode, { own: Scope; returned: AnyNode[] }>();
  const nodes: AnyNode[] = [];
  const calls: CallExpression[] = [];
  const loops: [variable: AnyNode, scope: Scope, list: AnyNode][] = [];
  // Each entry reads as "the target may also hold these values". Nothing is ever taken away, so a
  // binding's sources are all the values it had at any time.
  const mutations: [target: AnyNode, added: AnyNode[]][] = [];

  const declare = (pattern: AnyNode, scope: Scope, ...sources: Value[]) =>
    assign(pattern, sources, ({ name }) => {
      // A name declared twice in a scope keeps one binding with the sources of both, as with `var
      // a = x; var a = y`.
      const binding: Binding = scope.names.get(name) ?? { type: "Binding", sources: [] };
      scope.names.set(name, binding);
      return binding;
    });

  /** Notes what the node declares, and returns the scope and function of what is inside it. */
  function enter(node: AnyNode, scope: Scope, owner: AnyNode): [Scope, AnyNode] {
    switch (node.type) {
      case "FunctionDeclaration":
      case "FunctionExpression":
      case "ArrowFunctionExpression": {
        // A declaration's name belongs to the scope around it, but that of a function expression,
        // below, only to its inside.
        if (node.type === "FunctionDeclaration" && node.id) declare(node.id, scope, node);
        const own: Scope = { names: new Map(), parent: scope, isFunction: true };
        if (node.type === "FunctionExpression" && node.id) declare(node.id, own, node);
        // Parameters get only their default values here. What callers hand over is added by `call`
        // once all calls are known.
        for (const parameter of node.params) declare(parameter, own);
        // An arrow function without a block returns its body. With a block, the list starts empty
        // and is filled at each `return` met inside.
        const returned = node.body.type === "BlockStatement" ? [] : [node.body];
        functions.set(node, { own, returned });
        return [own, node];
      }
      case "ClassDeclaration":
        if (node.id) declare(node.id, scope, node);
        break;
      case "VariableDeclaration":
        for (const { id, init } of node.declarations) {
          // A `var` in a block is visible in the whole function, while `let` and `const` stay in
          // their block.
          declare(id, node.kind === "var" ? functionScope(scope) : scope, ...(init ? [init] : []));
        }
        break;
      case "ForOfStatement":
      case "ForInStatement":
        // With a variable that exists already, as in `for (item of list)`, the loop counts as an
        // assignment of the list.
        if (node.left.type !== "VariableDeclaration") mutations.push([node.left, [node.right]]);
        else {
          const own: Scope = { names: new Map(), parent: scope, isFunction: false };
          for (const { id } of node.left.declarations) {
            declare(id, own);
            // The variable gets its source later, as what an element is depends on how the list's
            // own name was filled.
            loops.push([id, own, node.right]);
          }
          return [own, owner];
        }
        break;
      case "BlockStatement":
      case "ForStatement":
        return [{ names: new Map(), parent: scope, isFunction: false }, owner];
      case "ReturnStatement":
      case "YieldExpression":
        // The owner is the innermost function. At the top of a script it is the program, which has
        // no entry, so nothing is noted.
        if (node.argument) functions.get(owner)?.returned.push(node.argument);
        break;
      case "Property":
      case "MethodDefinition":
      case "PropertyDefinition":
        if (node.value) addField(scope, nameOf(node.key, node.computed), node.value);
        break;
      case "AssignmentExpression":
        mutations.push([node.left, [node.right]]);
        if (node.left.type === "MemberExpression") {
          addField(scope, memberName(node.left), node.right);
        }
        break;
      case "CallExpression":
        calls.push(node);
        if (node.callee.type === "MemberExpression") {
          const [first, ...others] = node.arguments;
          const method = memberName(node.callee);
          if (first && others.length === 1 && method === "set") {
            // `totals.set(key, value)` is noted as if it were `totals[key] = value`, which keeps
            // fields with known keys apart.
            mutations.push([fieldOf(node.callee.object, first, true), others]);
          } else if (ADDERS.includes(method)) {
            mutations.push([
              node.callee.object,
              [made("ArrayExpression", { elements: node.arguments })],
            ]);
          }
          // In `Object.assign(target, one, two)` the target may hold all that the later objects
          // hold.
          if (first && method === "assign") mutations.push([first, others]);
        }
        break;
      case "TaggedTemplateExpression": {
        // A tag function is called with the fixed texts first and then each expression. The empty
        // list takes the place of the texts, so that the expressions reach the right parameters.
        const texts = made("ArrayExpression", { elements: [] });
        const given = [texts, ...node.quasi.expressions];
        calls.push({
          ...node,
          type: "CallExpression",
          callee: node.tag,
          arguments: given,
        } as never);
      }
    }
    return [scope, owner];
  }

  /** The names of the fields that a script puts a map into. */
  const mapFields = new Set<string>();

  function addField(scope: Scope, name: string, value: AnyNode) {
    // Only the field's name is kept, not its object: after `state.counts = new Map()`, a `counts`
    // field of any other object is taken for a map as well.
    if (name && isNewMap(value)) mapFields.add(name);
    if (!isFunction(value)) return;
    const { methods } = globalOf(scope);
    const known = methods?.get(name);
    if (known) known.push(value);
    else methods?.set(name, [value]);
  }

  function read(programs: readonly Program[], global: Scope) {
    const waiting = programs.map((program): [AnyNode, Scope, AnyNode] => [
      program,
      global,
      program,
    ]);
    // A node is entered before its children, as they need the scope and owner that `enter`
    // returns. A stack of its own instead of recursion keeps deep trees from exhausting the call
    // stack.
    for (let next = waiting.pop(); next; next = waiting.pop()) {
      const [node, scope, owner] = next;
      nodes.push(node);
      scopes.set(node, scope);
      const inside = enter(node, scope, owner);
      for (const child of childrenOf(node)) waiting.push([child, ...inside]);
    }
  }
  read(files, shared);
  for (const page of pages) read(page, globalScope(shared));

  /** The name's binding, also when it is written as a property of the global object. */
  function bindingOf(node: AnyNode): Binding | undefined {
    let scope = scopes.get(node);
    let name = node.type === "Identifier" ? node.name : "";
    if (scope && node.type === "MemberExpression" && isGlobalObject(node.object)) {
      scope = globalOf(scope);
      name = memberName(node);
    }
    // The nearest scope with the name wins, so an inner variable hides an outer one.
    while (scope && !scope.names.has(name)) scope = scope.parent;
    return scope?.names.get(name);
  }

  // A page may have a variable of its own called `self`, which is then no global object.
  const isGlobalObject = (node: AnyNode) =>
    node.type === "Identifier" && GLOBAL_OBJECTS.includes(node.name) && !bindingOf(node);

  const returnedBy = (own: AnyNode): AnyNode[] => functions.get(own)?.returned ?? [];

  /** The page's own functions that a callee or an argument may be. */
  function functionsAt(node: AnyNode): FunctionNode[] {
    const plain = unwrapped(node);
    if (isFunction(plain)) return [plain];
    // A name leads to functions through its sources. For `const show = view.show` these are all
    // known functions held by a field `show`, whatever the object is.
    const named = (bindingOf(plain)?.sources ?? []).flatMap((source) => {
      if (source.type === "MemberExpression") return methodsAt(plain, memberName(source));
      // As in const escape = (() => { …; return (text) => … })()
      if (source.type === "CallExpression" && isFunction(unwrapped(source.callee))) {
        return returnedBy(unwrapped(source.callee)).filter(isFunction);
      }
      return isFunction(source) ? source : [];
    });
    return named.length > 0 || plain.type !== "MemberExpression"
      ? named
      : methodsAt(plain, memberName(plain));
  }

  /** Whether the object is of one of the page's own classes, which has such a method. */
  function isOwnMethod(object: Value, name: string): boolean {
    const isOwn =
      object.type === "ThisExpression" ||
      (object.type === "NewExpression" &&
        bindingOf(object.callee)?.sources.every(({ type }) => type === "ClassDeclaration"));
    return isOwn === true && methodsAt(object, name).length > 0;
  }

  // Looks among the methods of the node's page and then those of the files. For a node in a file,
  // the files' are the only ones.
  function methodsAt(node: AnyNode, name: string): FunctionNode[] {
    const scope = scopes.get(node);
    const { methods, parent } = scope ? globalOf(scope) : shared;
    return [methods, parent?.methods].flatMap((known) => known?.get(name) ?? []);
  }

  /** Whether it may be made by `new Map()`. */
  function isMap(value: Value): boolean {
    // A set's loop also visits what is added on the way, and adds no value twice, so sources that
    // lead back to each other come to an end.
    const origins = new Set([value]);
    for (const one of origins) {
      if (isNewMap(one)) return true;
      if (one.type === "MemberExpression" && mapFields.has(memberName(one))) return true;
      const sources: Value[] =
        one.type === "CallExpression"
          ? functionsAt(one.callee).flatMap(returnedBy)
          : (one.type === "Identifier" && bindingOf(one)?.sources) || [];
      for (const source of sources) origins.add(source);
    }
    return false;
  }

  /** One of the elements that a loop or a function is handed. */
  function elementOf(list: AnyNode): Value {
    let made: Value = unwrapped(list);
    // A list may be made from itself.
    for (let step = 0; step < 20; step += 1) {
      if (isMap(made)) return { type: "Entry", of: made };
      if (made.type === "Identifier") {
        const sources: Value[] = bindingOf(made)?.sources ?? [];
        // With several sources or none it is unclear what the list is, so the list itself is
        // returned and stands for its elements.
        if (sources.length !== 1 || !sources[0]) break;
        made = sources[0];
      } else if (made.type === "CallExpression") {
        const { object, method } = methodCall(made.callee);
        const [first] = made.arguments;
        if (lastName(object) === "Object" && first) {
          // An entry of `Object.entries(prices)` is a pair, which `assign` takes apart: in `[name,
          // price]` the second name gets any field of `prices`.
          if (method === "entries") return { type: "Entry", of: first };
          if (method === "values") return anyField(first);
        }
        if (!PASSES_ON.test(method) && method !== "entries") break;
        made = object;
      } else if (made.type === "ArrayExpression" && made.elements.length === 1) {
        // A copy, as in [...counts].sort()
        const copied: AnyNode | null | undefined = made.elements[0];
        if (copied?.type !== "SpreadElement") break;
        made = copied.argument;
      } else break;
    }
    return list;
  }

  const declareGlobal = (place: AnyNode, ...sources: Value[]) => {
    const name = { ...place, type: "Identifier", name: memberName(place) } as Identifier;
    declare(name, globalOf(scopes.get(place) ?? shared), ...sources);
  };
  // First, as other scripts may fill it by its bare name.
  for (const [target] of mutations) {
    // Declared without sources at first. After `window.items = []`, a bare `items.push(x)` in the
    // next loop needs a binding, or its values would be dropped.
    if (target.type === "MemberExpression" && isGlobalObject(target.object)) declareGlobal(target);
  }
  for (const [target, added] of mutations) {
    let root = placeOf(target);
    // What a page writes into an element is judged where it is written.
    if (/^(?:inner|outer)HTML$/.test(memberName(root))) continue;
    let sources = added;
    // Works outwards from the innermost field: `state.user.name = text` becomes `{ name: text }`
    // for `state.user`, then `{ user: { name: text } }` for `state`, which is a name and ends the
    // loop.
    while (root.type === "MemberExpression" && !isGlobalObject(root.object)) {
      // As if the script had put in an object with this field.
      const { property: key, computed } = root;
      const properties = sources.map((value) => made("Property", { key, computed, value }));
      sources = [made("ObjectExpression", { properties })];
      root = placeOf(root.object);
    }
    if (root.type === "MemberExpression") declareGlobal(root, ...sources);
    else assign(root, sources, bindingOf);
  }

  // Comes after the changes, since elementOf follows a name only through its sources.
  for (const [variable, scope, list] of loops) declare(variable, scope, elementOf(list));

  // Then every parameter gets what the calls hand over.
  const called = new Set<AnyNode>();
  // `values[i]` lists all that parameter `i` may be handed. More calls add to the same bindings,
  // so a parameter ends with the values of all of them.
  function call(own: FunctionNode, values: Value[][]) {
    const scope = functions.get(own)?.own;
    called.add(own);
    for (const [at, param] of own.params.entries()) {
      // For `(first, ...rest)` called with `a, b, c`, the values are `[[a], [b], [c]]`, and `rest`
      // gets one list of `b` and `c`.
      const elements = values.slice(at).flat();
      const isRest = param.type === "RestElement";
      const handed = isRest ? [made("ArrayExpression", { elements })] : values[at];
      if (scope) declare(param, scope, ...(handed ?? []));
    }
  }
  for (const { callee, arguments: given } of calls) {
    const callees = functionsAt(callee);
    // How many arguments a spread list makes is unknown, so it may reach each of the parameters.
    const spread = given.filter(({ type }) => type === "SpreadElement");
    for (const own of callees) {
      const values = own.params.map((_, at) => [...spread, ...given.slice(at, at + 1)]);
      call(own, [...values, ...given.slice(own.params.length).map((value) => [value])]);
    }
    const { object, method } = methodCall(callee);
    for (const passed of given) {
      for (const own of functionsAt(passed)) {
        // The other arguments are handed on too, as in `Array.from(list, fn)` the list is an
        // argument and not what the method is called on.
        const others = given.filter((other) => other !== passed);
        const handed = [elementOf(object), ...others];
        // How a page's own function calls what it is given isn't followed, so the parameters may
        // be anything.
        if (callees.length > 0) call(own, anything(own));
        else if (method === "reduce") call(own, [[...others, ...returnedBy(own)], [object]]);
        else if (method === "forEach" && isMap(object))
          call(own, [[anyField(object)], [object], [object]]);
        else if (ITERATORS.test(method)) call(own, [handed, [], [object]]);
        else call(own, OTHER_CALLERS.test(method) ? own.params.map(() => handed) : anything(own));
      }
    }
  }
  // A function that no known call reaches may be called by the browser, such as an event handler,
  // so its parameters count as unknown.
  for (const own of functions.keys()) {
    if (isFunction(own) && !called.has(own)) call(own, anything(own));
  }

  return { nodes, bindingOf, functionsAt, isOwnMethod, returnedBy };
}

const anything = ({ params }: FunctionNode): Value[][] => params.map(() => [UNKNOWN]);

/** Puts the sources into each name of a pattern. */
function assign(
  pattern: AnyNode,
  sources: Value[],
  bindingOf: (name: Identifier) => Binding | undefined,
): void {
  switch (pattern.type) {
    case "Identifier":
      // `declare` passes a function that creates the binding, while a plain assignment only looks
      // it up, and is skipped where there is none.
      bindingOf(pattern)?.sources.push(...sources);
      break;
    case "ObjectPattern":
      for (const property of pattern.properties) {
        // The rest of an object, as in `{ id, ...others }`, gets the whole object as its source.
        if (property.type !== "Property") assign(property, sources, bindingOf);
        else {
          const { key, value, computed } = property;
          const fields = sources.map((object) => fieldOf(object, key, computed));
          assign(value, fields, bindingOf);
        }
      }
      break;
    case "ArrayPattern":
      for (const [at, element] of pattern.elements.entries()) {
        // A list stands for each of its elements, so every name gets the list itself. Only a map's
        // entry is split, with its value at position 1.
        const items = sources.map((source) =>
          source.type === "Entry" && at === 1 ? anyField(source.of) : source,
        );
        if (element) assign(element, items, bindingOf);
      }
      break;
    case "AssignmentPattern":
      // The default and the handed value are both possible, so both become sources.
      assign(pattern.left, [pattern.right, ...sources], bindingOf);
      break;
    case "RestElement":
      assign(pattern.argument, sources, bindingOf);
  }
}

/**
 * What a script changes; `map.get(key)` as if it had written `map[key]`. In `(groups[key] ||= []).push(x)`
 * and `(groups[key] || (groups[key] = [])).push(x)` that is the left side.
 */
function placeOf(node: AnyNode): AnyNode {
  const plain = unwrapped(node);
  if (plain.type === "AssignmentExpression" || plain.type === "LogicalExpression") {
    return placeOf(plain.left);
  }
  if (plain.type !== "CallExpression") return plain;
  const { object, method } = methodCall(plain.callee);
  const [key] = plain.arguments;
  // Any other call is returned as it is. `assign` has no case for one, so a change to a call's
  // result reaches no name.
  return method === "get" && key ? fieldOf(object, key, true) : plain;
}

function globalOf(scope: Scope): Scope {
  let own = scope;
  // Stops at the first scope with methods, which for a page is its own global scope and not the
  // shared one above it.
  while (!own.methods && own.parent) own = own.parent;
  return own;
}

function functionScope(scope: Scope): Scope {
  let own = scope;
  while (!own.isFunction && own.parent) own = own.parent;
  return own;
}
