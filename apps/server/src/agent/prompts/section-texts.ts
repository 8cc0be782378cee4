// The texts the agent's instructions are made of: one Markdown file each, in `sections/`. A run from
// sources reads them here; `npm run build` writes this table in place of `__PROMPT_SECTIONS__`.
import { readFileSync } from "node:fs";
import { join } from "node:path";

export const SECTION_NAMES = [
  "core",
  "reply-language",
  "reply-language-chosen",
  "reply-language-unchosen",
  "agent-surface",
  "browser",
  "capabilities-knowledge",
  "refused-folder-chat",
  "refused-folder-project",
  "artifacts",
  "artifacts-publish",
  "project-folders",
  "added-folders",
  "cloud-connection",
  "connect-disabled",
  "connect-sign-in",
  "extension-discovery",
  "missing-connectors",
  "usage-job-label",
] as const;

export type SectionTexts = Readonly<Record<(typeof SECTION_NAMES)[number], string>>;

/** The table as JSON. */
declare const __PROMPT_SECTIONS__: string;

export const PROMPT_SECTIONS: SectionTexts =
  typeof __PROMPT_SECTIONS__ === "undefined" ? readSectionTexts() : JSON.parse(__PROMPT_SECTIONS__);

function readSectionTexts() {
  const folder = join(import.meta.dirname, "sections");
  const texts = SECTION_NAMES.map((name) => [
    name,
    readFileSync(join(folder, `${name}.md`), "utf8").trim(),
  ]);
  return Object.fromEntries(texts) as SectionTexts;
}
