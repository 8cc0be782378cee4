// A script that no browser runs leaves the page without what it would do. The compiler reads only
// components and the scripts that are marked for one.
import { Script } from "node:vm";
import { oneLine } from "../../reading/visible-text.ts";
import { parseScript } from "../parse-script.ts";
import type { PageText } from "./read-page.ts";

/** What only a module may hold, so that an error in one may stay unnoticed. */
const MODULE_SYNTAX = /\b(?:import|export|await|module)\b/;

export function syntaxNote(page: PageText): string | undefined {
  const {
    isComponent,
    elements,
    programs: [files = []],
  } = page;
  if (isComponent) return undefined;
  for (const { code, isModule, before } of elements) {
    const error = syntaxErrorIn(code);
    if (error && !(isModule && mayRunAsModule(code, error))) {
      return noteOn(error, code, before().split("\n").length - 1);
    }
  }
  for (const code of files) {
    const error = syntaxErrorIn(code);
    if (error && !mayRunAsModule(code, error)) return noteOn(error, code);
  }
  return undefined;
}

type Found = { message: string; line: number };

/** The message doesn't name an "await" within an expression, as in show(await load()). */
const mayRunAsModule = (code: string, { message }: Found) =>
  MODULE_SYNTAX.test(message) || parseScript(code) !== undefined;

/** Compiles the code as the viewer's browser would, and runs none of it. */
function syntaxErrorIn(code: string): Found | undefined {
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

function noteOn({ message, line }: Found, code: string, linesAbove = 0): string {
  const source = JSON.stringify(oneLine(code.split("\n")[line - 1], 80));
  const advice = /^(?:Invalid or unexpected|Unterminated)/.test(message)
    ? ' A text that holds "</script>" ends the script: write it as "<\\/script>".'
    : "";
  return `A script doesn't run, since it has a syntax error (line ${line + linesAbove}, ${source}): ${message}.${advice}`;
}
