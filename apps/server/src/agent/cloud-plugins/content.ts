// What is written for a plugin's text files. Skills, agents and commands get their front matter
// rewritten into the engine's form.
import { posix } from "node:path";
import { messageOf } from "@ombrelay/foundation/values/errors";
import { fieldsOf } from "@ombrelay/foundation/values/plain-object";
import { nonBlank, textsIn } from "@ombrelay/foundation/values/texts";
import { MAX_DESCRIPTION } from "@ombrelay/skills/draft-rules";
import { buildFrontmatter, parseFrontmatter } from "@ombrelay/skills/front-matter";
import { onOneLine } from "@ombrelay/skills/front-matter-lines";
import { ApiError } from "../../core/http/errors.ts";
import {
  type FileObjectType,
  getPluginObjectInstallPath,
  slugifyConfigObjectName,
} from "./placement.ts";
import type { CloudConfigObject } from "./resolved.ts";

type TextFile = { path: string; text: string };
/** `skillNameAt` names a skill by its record path. */
type Placing = { namespace: string; skillNameAt(path: string): string };

/** Throws the YAML parser's error for an agent or a command with invalid front matter. */
export function textFileOf(
  object: CloudConfigObject,
  { kind, source }: { kind: FileObjectType; source: string },
  placing: Placing,
): TextFile {
  if (kind === "skill") return skillFileOf(object, source, placing);
  const { namespace } = placing;
  const path = getPluginObjectInstallPath(object, { kind, title: object.title, namespace });
  const description = descriptionOf(object);
  if (kind === "agent") return { path, text: buildCloudAgentContent(description, source) };
  if (kind !== "command") return { path, text: source };
  const title = path.endsWith(".md") ? posix.basename(path, ".md") : object.title;
  const name = slugifyConfigObjectName(title, object.id);
  return { path, text: buildCloudCommandContent(name, description, source) };
}

/** Runs `read`, whose only failure is invalid front matter, and says which file of the plugin has it. */
export function readingFrontmatterOf<Result>(file: string, read: () => Result): Result {
  try {
    return read();
  } catch (cause) {
    const message = `The plugin can't be installed, because the front matter of "${file}" can't be read. ${messageOf(cause)}`;
    throw new ApiError(500, "internal_error", message, undefined, { cause });
  }
}

const descriptionOf = ({ description, title }: CloudConfigObject) =>
  (nonBlank(description) ?? title.trim()).slice(0, MAX_DESCRIPTION);

function skillFileOf(
  object: CloudConfigObject,
  source: string,
  { namespace, skillNameAt }: Placing,
): TextFile {
  const own = readSkillFrontmatter(source);
  const title = nonBlank(own.name) ?? object.title;
  const path = getPluginObjectInstallPath(object, { kind: "skill", title, namespace });
  const description = nonBlank(own.description) ?? descriptionOf(object);
  const lines = [
    "---",
    `name: ${JSON.stringify(skillNameAt(path))}`,
    `description: ${JSON.stringify(onOneLine(description.slice(0, MAX_DESCRIPTION)) || "Skill")}`,
    "---",
    "",
    extractSkillBodyMarkdown(source),
  ];
  return { path, text: lines.join("\n") };
}

function readSkillFrontmatter(source: string): Record<string, unknown> {
  try {
    return parseFrontmatter(source).data;
  } catch {
    // The front matter is written anew anyway.
    return {};
  }
}

function extractSkillBodyMarkdown(source: string): string {
  const text = source.trim();
  const end = text.startsWith("---") ? text.indexOf("\n---", 3) : -1;
  return end < 0 ? text : text.slice(end + 4).trimStart();
}

function readSource(description: string, source: string) {
  const { data, body } = parseFrontmatter(source.trim());
  return {
    data,
    description: onOneLine(nonBlank(data.description) ?? description),
    // The engine needs a provider and a model; a bare family name means nothing to it.
    model: nonBlank(data.model)?.match(/^[^\s/]+\/\S+$/)?.[0],
    textWith: (head: Record<string, unknown>) => `${buildFrontmatter(head)}\n${body.trimStart()}`,
  };
}

function buildCloudAgentContent(given: string, source: string): string {
  const { data, description, model, textWith } = readSource(given, source);
  return textWith({ description, model, tools: translateClaudeTools(data.tools) });
}

function buildCloudCommandContent(name: string, given: string, source: string): string {
  const { data, description, model, textWith } = readSource(given, source);
  const subtask = typeof data.subtask === "boolean" ? data.subtask : undefined;
  return textWith({ name, description, agent: nonBlank(data.agent), model, subtask });
}

/** Takes a comma-separated text, a list or a map. */
function translateClaudeTools(value: unknown): Record<string, unknown> | undefined {
  const listed = textsIn(typeof value === "string" ? value.split(",") : value);
  const tools = [...listed.map((name) => [name, true] as const), ...Object.entries(fieldsOf(value))]
    .filter(([name, isOn]) => name.trim() && typeof isOn === "boolean")
    .map(([name, isOn]) => [name.trim().toLowerCase(), isOn]);
  return tools.length > 0 ? Object.fromEntries(tools) : undefined;
}
