// Validates the names and entries that clients send, before anything is written.
import { homedir } from "node:os";
import { dirname, resolve } from "node:path";
import { isOrLiesIn, withHome } from "@ombrelay/foundation/files/paths";
import { plenvoFolders, serverRoots } from "@ombrelay/foundation/layout/folder-layout";
import { MAX_DESCRIPTION, MAX_NAME } from "@ombrelay/skills/draft-rules";
import { isSkillName } from "@ombrelay/skills/names";
import { ApiError } from "../../core/http/errors.ts";
import { ENGINE_SECRET_ENV_NAMES } from "../environment/engine-variables.ts";

/** A missing value is judged as an empty one. */
type Given = string | undefined;

/** A file's name holds 255 bytes, and a command's ends in ".md". */
const MAX_COMMAND_NAME = 252;

/**
 * Throws or returns nothing, so the compiler doesn't narrow a value that has passed. That is why
 * callers still write `name?.length ?? 0` after a demand.
 */
function demand(passes: boolean, status: number, code: string, message: string): void {
  if (!passes) throw new ApiError(status, code, message);
}

export function validateSkillName(name: Given): void {
  // The form is judged first, so the length of an undefined name is never read.
  const passes = isSkillName(name) && name.length <= MAX_NAME;
  demand(passes, 400, "invalid_skill_name", `Skill name must be kebab-case (1-${MAX_NAME} chars)`);
}

/**
 * Counts UTF-16 units without trimming. Unlike a bad name, a bad description is answered with 422.
 */
export function validateDescription(description: Given): void {
  const length = description?.length ?? 0;
  const passes = length >= 1 && length <= MAX_DESCRIPTION;
  demand(passes, 422, "invalid_description", `Description must be 1-${MAX_DESCRIPTION} characters`);
}

/**
 * A spec of nothing but spaces counts as missing. Its form isn't checked here.
 */
export function validatePluginSpec(spec: Given): void {
  demand(!!spec?.trim(), 400, "invalid_plugin_spec", "Plugin spec is required");
}

/** A leading slash, as typed in a chat, is not part of the name. */
export const sanitizeCommandName = (name: string): string => name.trim().replace(/^\/+/, "");

/**
 * Without the `u` and `i` flags `\w` is ASCII letters, digits and the underscore. Dots and slashes
 * are thus refused, so a name can't add an extension or a folder to a path. A leading dash is
 * allowed, unlike in an MCP name.
 */
export const isCommandName = (name: Given): boolean => /^[\w-]+$/.test(name ?? "");

export function validateCommandName(name: Given): void {
  const message = "Command name must be alphanumeric with _ or -";
  demand(isCommandName(name), 400, "invalid_command_name", message);
  // Characters can be counted as bytes here, since the pattern above has let only ASCII through:
  // 252 and the 3 of ".md" make 255.
  const fits = (name?.length ?? 0) <= MAX_COMMAND_NAME;
  const tooLong = `Command name must be ${MAX_COMMAND_NAME} characters or fewer`;
  demand(fits, 400, "invalid_command_name", tooLong);
}

export const isMcpName = (name: Given): boolean => /^\w[\w-]*$/.test(name ?? "");

export function validateMcpName(name: Given): void {
  const message = "MCP name must be alphanumeric and not start with -";
  demand(isMcpName(name), 400, "invalid_mcp_name", message);
}

/**
 * Validates how an MCP server is reached, and that it isn't handed the app's own secrets. Other fields
 * are not checked.
 */
export function validateMcpConfig(config: Record<string, unknown>): void {
  const { type, command, url } = config;
  const demandConfig = (passes: boolean, message: string) =>
    demand(passes, 400, "invalid_mcp_config", message);
  const isFilled = (value: unknown) => typeof value === "string" && value.trim() !== "";

  demandConfig(type === "local" || type === "remote", "MCP config type must be local or remote");
  // Comes before the split by type, and searches the config as one text, so a reference is found
  // in a header, a command's argument or a nested field of either type.
  demandConfig(
    !asksForOwnSecret(JSON.stringify(config)),
    "MCP config must not ask for Brivane Plenvo's own tokens or files",
  );
  if (type === "local") {
    // `every` is true for an empty array, so the length must be asked for too. One blank part, as
    // in ["run", " "], refuses the whole command.
    const isCommand = Array.isArray(command) && command.length > 0 && command.every(isFilled);
    demandConfig(isCommand, "Local MCP requires command array");
    return;
  }
  const address = typeof url === "string" ? url : "";
  demandConfig(isFilled(url), "Remote MCP requires url");
  demandConfig(
    address === address.trim(),
    "Remote MCP url must not include surrounding whitespace",
  );
  demandConfig(/^https?:\/\//i.test(address), "Remote MCP url must start with http(s)://");
  demandConfig(URL.canParse(address), "Remote MCP requires a valid url");
}

/** In place of "{env:NAME}" and "{file:PATH}" the engine puts in what they name. */
function asksForOwnSecret(configText: string): boolean {
  // The spaces around a name are left out of the match, so "{env: NAME }" yields "NAME".
  const references = [...configText.matchAll(/\{(env|file):\s*([^}]*?)\s*\}/gi)];
  if (references.length === 0) return false;
  const roots = serverRoots();
  const folder = dirname(roots.server.runtimeConfigFile);
  const own = plenvoFolders(roots).protected;
  return references.some(([, kind, name = ""]) => {
    if (kind?.toLowerCase() === "env") {
      // Case is ignored: "{env:ombrelay_server_token}" is refused like the name in capitals.
      return ENGINE_SECRET_ENV_NAMES.some((secret) => secret === name.toUpperCase());
    }
    // The text is JSON, in which each backslash of a Windows path is doubled. That is undone
    // before the path is compared.
    const path = withHome(name.replaceAll("\\\\", "\\"), homedir());
    // An absolute path stays as it is; a relative one, like "./tokens.json", is taken from the
    // folder of the runtime config file.
    return own.some((root) => isOrLiesIn(root, resolve(folder, path)));
  });
}
