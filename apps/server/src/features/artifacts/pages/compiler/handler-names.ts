// Inline handlers (onclick="greet()") look their names up in the global scope, and the compiler wraps a
// page's scripts in a function.
import { parseScript } from "../parse-script.ts";

/** A component's handler has its value in braces, and needs no global. */
const HANDLER = /\bon[a-z]+\s*=\s*(?!\{)[^>]*/gi;

/**
 * One line to put before `code`, which makes those of its top-level names global that a handler
 * anywhere in `html` mentions.
 */
export function exposeHandlerNames(code: string, html: string): string {
  const mentioned = new Set(
    Array.from(html.matchAll(HANDLER), ([text]) => text.match(/[\p{ID_Continue}$]+/gu)).flat(),
  );
  return declaredNames(code)
    .filter(({ name }) => mentioned.has(name))
    .map(({ name, isConstant }) => {
      const set = isConstant ? "" : `, set(value) { ${name} = value; }`;
      return `Reflect.defineProperty(globalThis, "${name}", { configurable: true, get: () => ${name}${set} });`;
    })
    .join("");
}

function declaredNames(code: string): { name: string; isConstant: boolean }[] {
  // The bundler reports what is wrong with code that can't be read.
  return (parseScript(code)?.body ?? []).flatMap((statement) => {
    if (statement.type === "FunctionDeclaration" || statement.type === "ClassDeclaration") {
      return { name: statement.id.name, isConstant: false };
    }
    if (statement.type !== "VariableDeclaration") return [];
    const isConstant = statement.kind === "const";
    return statement.declarations.flatMap(({ id }) =>
      id.type === "Identifier" ? { name: id.name, isConstant } : [],
    );
  });
}
