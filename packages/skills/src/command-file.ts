// An engine command's file as the desktop reads and writes it: optional front matter, then the prompt.
import { isRecord } from "@ombrelay/foundation/values/plain-object";
import { nonBlank } from "@ombrelay/foundation/values/texts";
import { splitFrontmatter, valuesOf } from "./front-matter.ts";

type Settings = { description?: string; agent?: string; model?: string; subtask?: true };

/** The settings that say something: texts that are not blank, and `subtask` when it is true. */
function settingsOf(fields: Record<string, unknown>): Settings {
  const settings: Settings = {};
  for (const key of ["description", "agent", "model"] as const) {
    const value = nonBlank(fields[key]);
    if (value) settings[key] = value;
  }
  if (fields.subtask === true) settings.subtask = true;
  return settings;
}

/** `name` is the file's name, which holds whatever the front matter says. */
export function parseOpencodeCommandFile(name: string, raw: string) {
  const failure = (what: string) => new Error(`OpenCode command "${name}" ${what}.`);
  const { block, body } = splitFrontmatter(raw);
  const fields = valuesOf(block ?? "");
  if (!isRecord(fields)) throw failure("frontmatter must be a YAML mapping");
  const template = body.trim();
  if (!template) throw failure(block === undefined ? "is empty" : "is missing its prompt body");
  return { name, template, ...settingsOf(fields) };
}

export function serializeCommandFile(command: Record<string, unknown>): string {
  const template = String(command.template ?? "").trim();
  if (!template) throw new Error("command.template is required");
  // A JSON string is also a double-quoted YAML scalar.
  const lines = Object.entries(settingsOf(command)).map(
    ([key, value]) => `${key}: ${JSON.stringify(value)}\n`,
  );
  // A prompt that begins like front matter needs a block before it, or it would be read as settings.
  if (lines.length === 0 && template.startsWith("---")) lines.push("subtask: false\n");
  // An empty block is left out, since the readers would take it for part of the prompt.
  return lines.length === 0 ? `${template}\n` : `---\n${lines.join("")}---\n\n${template}\n`;
}
