// Reads a page's JavaScript, with the markup that components are written in.
import { type AnyNode, type Node, type Options, Parser, type Position, type Program } from "acorn";
import jsx from "acorn-jsx";

/** The parser calls it with each node that is complete. Its types don't name it. */
type Finishing = { finishNode(node: Node, type: string): AnyNode };

/** A page may hold megabytes of data, whose syntax tree would fill the memory. */
const withoutData = (Base: typeof Parser) => {
  const finish = (Base.prototype as unknown as Finishing).finishNode;
  return class extends Base {
    finishNode(node: Node, type: string) {
      const finished = finish.call(this, node, type);
      if (finished.type === "ArrayExpression") {
        finished.elements = finished.elements.filter((element) => element && !isData(element));
      } else if (finished.type === "ObjectExpression") {
        finished.properties = finished.properties.filter(
          (property) =>
            property.type !== "Property" || property.computed || !isData(property.value),
        );
      }
      return finished;
    }
  };
};

/** Of an array or object, only what isn't data is left by now. */
function isData(node: AnyNode): boolean {
  if (node.type === "ArrayExpression") return node.elements.length === 0;
  if (node.type === "ObjectExpression") return node.properties.length === 0;
  return node.type === "Literal" || (node.type === "UnaryExpression" && isData(node.argument));
}

type Raising = { raise(at: number, message: string): void };

/** Like the compiler, it takes a ">" or "}" in a component's text ("Is 5 > 3?") for what it is. */
const withLooseText = (Base: typeof Parser) => {
  const { raise } = Base.prototype as unknown as Raising;
  return class extends Base {
    raise(at: number, message: string) {
      if (!/^Unexpected token `[>}]`\. Did you mean/.test(message)) raise.call(this, at, message);
    }
  };
};

const ModuleParser = Parser.extend(withoutData);
const PageParser = Parser.extend(jsx(), withLooseText, withoutData);

const OPTIONS: Options = {
  ecmaVersion: "latest",
  // The code of an inline handler is the body of a function.
  allowReturnOutsideFunction: true,
};

/** What was written for a node of a parsed script. */
export const sourceOf = ({ start, end, sourceFile = "" }: Node & { sourceFile?: string }) =>
  sourceFile.slice(start, end);

/** Without the plain data in it. Returns undefined for what no browser would run either. */
export function parseScript(code: string, options: Partial<Options> = {}): Program | undefined {
  // A script that isn't a module may use words that are reserved in one.
  for (const sourceType of ["module", "script"] as const) {
    try {
      return PageParser.parse(code, { ...OPTIONS, ...options, sourceType, directSourceFile: code });
    } catch {}
  }
  return undefined;
}

/** What keeps a browser from running the code as a module. */
export function errorInModule(code: string): { message: string; line: number } | undefined {
  try {
    ModuleParser.parse(code, { ecmaVersion: "latest", sourceType: "module" });
    return undefined;
  } catch (error) {
    // Code may also be nested too deeply for the parser.
    const { message, loc } = error as Error & { loc?: Position };
    return loc && { message: message.replace(/ \(\d+:\d+\)$/, ""), line: loc.line };
  }
}

/** Whether it is a value that is written out whole. */
export const isFixed = (value: AnyNode): boolean =>
  value.type === "Literal" || (value.type === "TemplateLiteral" && value.expressions.length === 0);

/** Without what doesn't change an expression's value. */
function unwrapped(node: AnyNode): AnyNode {
  return node.type === "ChainExpression" ? unwrapped(node.expression) : node;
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
