import { ApiError } from "../../core/http/errors.ts";

/** A file's name holds 255 bytes, and a command's ends in ".md". */
const MAX_COMMAND_NAME = 252;

/** A leading slash, as typed in a chat, is not part of the name. */
export const sanitizeCommandName = (name: string): string => name.trim().replace(/^\/+/, "");

export const isCommandName = (name: string): boolean => /^[\w-]+$/.test(name);

export function validateCommandName(name: string): void {
  const refuse = (message: string) => new ApiError(400, "invalid_command_name", message);
  if (!isCommandName(name)) throw refuse("Command name must be alphanumeric with _ or -");
  if (name.length <= MAX_COMMAND_NAME) return;
  throw refuse(`Command name must be ${MAX_COMMAND_NAME} characters or fewer`);
}
