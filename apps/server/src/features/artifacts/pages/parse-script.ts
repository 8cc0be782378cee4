// Reads a page's JavaScript, with the markup that components are written in.
import { type Options, Parser, type Program } from "acorn";
import jsx from "acorn-jsx";

const JsxParser = Parser.extend(jsx());

const OPTIONS: Options = {
  ecmaVersion: "latest",
  // The code of an inline handler is the body of a function.
  allowReturnOutsideFunction: true,
};

/** Undefined for what no browser would run either. */
export function parseScript(code: string): Program | undefined {
  // A script that isn't a module may use words that are reserved in one.
  for (const sourceType of ["module", "script"] as const) {
    try {
      return JsxParser.parse(code, { ...OPTIONS, sourceType });
    } catch {}
  }
  return undefined;
}
