// A script that no browser runs leaves the page without what it would do. The compiler reads only
// components and the scripts that are marked for one.
import { Script } from "node:vm";
import { oneLine } from "../../reading/visible-text.ts";
import { errorInModule } from "../parse-script.ts";
import type { PageText } from "./read-page.ts";

export function syntaxNote({ isComponent, elements }: PageText): string | undefined {
  if (isComponent) return undefined;
  for (const { code, isModule, before } of elements) {
    const error = errorInScript(code);
    const found = error && isModule ? errorInModule(code) : error;
    if (found) return noteOn(found, code, before().split("\n").length - 1);
  }
  return undefined;
}

type Found = { message: string; line: number };

/** Compiles the code as the viewer's browser would, and runs none of it. */
function errorInScript(code: string): Found | undefined {
  try {
    // In a function the code is only read, while the compiler would take seconds for much data.
    new Script(`function page() {${code}\n}`);
    return undefined;
  } catch {}
  try {
    new Script(code, { filename: "page" });
  } catch (error) {
    const { message, stack } = error as Error;
    const line = /^page:(\d+)\n/.exec(stack ?? "")?.[1];
    if (error instanceof SyntaxError && line) return { message, line: Number(line) };
  }
  return undefined;
}

function noteOn({ message, line }: Found, code: string, linesAbove: number): string {
  const source = JSON.stringify(oneLine(code.split("\n")[line - 1], 80));
  const advice = /^(?:Invalid or unexpected|Unterminated)/.test(message)
    ? ' A text that holds "</script>" ends the script: write it as "<\\/script>".'
    : "";
  return `A script doesn't run, since it has a syntax error (line ${line + linesAbove}, ${source}): ${message}.${advice}`;
}
