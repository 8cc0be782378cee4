// What a publish says about a page: why it must not go up, else what won't work in the viewer.
import { pageNotes } from "./page-notes.ts";
import { type PageInput, readPages } from "./read-page.ts";
import { unsafeHtmlWrite } from "./unsafe-html-write.ts";

export type Findings = { refusal: string } | { notes: string[] };

export function lintPage(input: PageInput): Findings {
  const text = readPages(input);
  const refusal = unsafeHtmlWrite(text);
  return refusal ? { refusal } : { notes: pageNotes(text, input.single) };
}
