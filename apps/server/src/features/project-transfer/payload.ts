// Parses a document to import, such as one that this app exported.
import { messageOf } from "@ombrelay/foundation/values/errors";
import { fieldsOf, isRecord } from "@ombrelay/foundation/values/plain-object";
import { textOf } from "@ombrelay/foundation/values/texts";
import { parseFrontmatter } from "@ombrelay/skills/front-matter";
import type { CommandFileCommand } from "@ombrelay/types/desktop/command-files";
import { sanitizeCommandName, validateCommandName } from "../../agent/skills/command-names.ts";
import { validateSkillName } from "../../agent/skills/skill-rules.ts";
import type { SkillToSave } from "../../agent/skills/store.ts";
import { ApiError } from "../../core/http/errors.ts";
import { type SettingsDocument, splitOmbrelayConfig } from "../../core/state/settings-documents.ts";
import { planPortableFiles } from "./portable-files.ts";
import { sanitizeOmbrelayTemplateConfig } from "./template-chats.ts";

type Fields = Record<string, unknown>;

/**
 * `replaces`: existing items that the section doesn't name are removed, where removing is allowed.
 */
export type Section<Content> = { content: Content; replaces: boolean };

/** The sections that the document has. */
export function normalizeWorkspaceImportPayload(body: Fields) {
  const mode = fieldsOf(body["mode"]);
  // A section counts as present when the document owns its key, even with a null value. `{
  // "skills": null, "mode": { "skills": "replace" } }` gives empty content with `replaces` true,
  // while a document without `skills` gives undefined, and the preview then plans nothing for it.
  // Any mode other than exactly "replace" leaves `replaces` false.
  const section = <Content>(
    name: string,
    read: (value: unknown) => Content,
  ): Section<Content> | undefined =>
    Object.hasOwn(body, name)
      ? { content: read(body[name]), replaces: mode[name] === "replace" }
      : undefined;
  return {
    mcp: section("opencode", mcpServersIn),
    record: section("ombrelay", folderRecordIn),
    skills: section("skills", (value) => objectsIn(value, "skills").map(skillIn)),
    commands: section("commands", (value) => objectsIn(value, "commands").map(commandIn)),
    files: section("files", planPortableFiles),
  };
}

function mcpServersIn(value: unknown): Record<string, Fields> {
  const { mcp, ...others } = fieldsOf(value);
  // One key beside `mcp` refuses the whole import, so that the member isn't left thinking that the
  // entry was taken over.
  const unread = Object.keys(others);
  if (unread.length === 0) {
    const entries = Object.entries(fieldsOf(mcp));
    // Servers whose value is not an object are dropped without an error, unlike the unread keys
    // above.
    return Object.fromEntries(
      entries.filter((entry): entry is [string, Fields] => isRecord(entry[1])),
    );
  }
  const message = `Brivane Plenvo cannot import these OpenCode config entries, because the agent does not read them: ${unread.join(", ")}. Only MCP servers can be imported.`;
  throw new ApiError(400, "workspace_import_config_unsupported", message);
}

/** Drops the app-wide settings. */
const folderRecordIn = (value: unknown): SettingsDocument =>
  splitOmbrelayConfig(sanitizeOmbrelayTemplateConfig(fieldsOf(value))).workspace;

/**
 * Null stands for an empty list, but any other value that isn't an array is refused. The error
 * names the first bad item by its zero-based index: `[{}, {}, 5]` under "skills" gives "skills[2]
 * must be an object".
 */
function objectsIn(value: unknown, name: string): Fields[] {
  const refusal = (fault: string) =>
    new ApiError(400, "invalid_workspace_import_payload", `${name}${fault}`);
  if (value === null) return [];
  if (!Array.isArray(value)) throw refusal(" must be an array");
  const odd = value.findIndex((item) => !isRecord(item));
  if (odd >= 0) throw refusal(`[${odd}] must be an object`);
  return value;
}

function skillIn(skill: Fields): SkillToSave {
  // The name is trimmed before it is checked, so the checked name is also the one returned.
  const name = String(skill["name"] ?? "").trim();
  validateSkillName(name);
  const content = textOf(skill["content"]);
  if (!content) throw new ApiError(400, "invalid_skill_content", "Skill content is required");
  return { name, content, description: textOf(skill["description"]) };
}

export type ImportedCommand = CommandFileCommand & {
  /** An export has only the template and its description. */
  isWholeFile: boolean;
};

/** A command comes as the text of its file, or as the fields of one. */
function commandIn(command: Fields): ImportedCommand {
  const file = textOf(command["content"]);
  // Content that is blank counts as absent, and the command's own fields are used. `data` is then
  // the very object `command`, and `isWholeFile` below relies on that identity, so copying it here
  // would mark each command as a whole file.
  const { data, body } = file?.trim()
    ? readable(file)
    : { data: command, body: textOf(command["template"]) ?? "" };
  // The name beside the content wins over the one in the front matter. `||` lets an empty name
  // fall through to the front matter too, which `??` would not.
  const name = sanitizeCommandName(String(command["name"] || (textOf(data["name"]) ?? "")));
  validateCommandName(name);
  if (!body.trim()) {
    throw new ApiError(400, "invalid_command_template", "Command template is required");
  }
  const { subtask } = data;
  // Only the description is looked up beside the content first. Agent, model and subtask come from
  // `data` alone, so for a whole file they count only when its front matter has them.
  return {
    name,
    template: body,
    description: textOf(command["description"]) ?? textOf(data["description"]),
    agent: textOf(data["agent"]),
    model: textOf(data["model"]),
    subtask: typeof subtask === "boolean" ? subtask : undefined,
    isWholeFile: data !== command,
  };
}

/**
 * Turns a parse failure into a 400, since the fault lies in the document, and keeps the original
 * error as the cause.
 */
function readable(file: string) {
  try {
    return parseFrontmatter(file);
  } catch (error) {
    const message = `A command's front matter can't be read. ${messageOf(error)}`;
    throw new ApiError(400, "invalid_workspace_import_payload", message, undefined, {
      cause: error,
    });
  }
}
