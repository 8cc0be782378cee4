// What the engine's entry of an MCP server must hold before it is written.
import { ApiError } from "../../core/http/errors.ts";
import { asksForOwnSecret } from "./own-secrets.ts";

export const isMcpName = (name: string): boolean => /^\w[\w-]*$/.test(name);

export function validateMcpName(name: string): void {
  if (isMcpName(name)) return;
  const message = "MCP name must be alphanumeric and not start with -";
  throw new ApiError(400, "invalid_mcp_name", message);
}

/**
 * Validates how an MCP server is reached, and that it isn't handed the app's own secrets. Other fields
 * are not checked.
 */
export function validateMcpConfig(config: Record<string, unknown>): void {
  const { type, command, url } = config;
  const demand = (passes: boolean, message: string) => {
    if (!passes) throw new ApiError(400, "invalid_mcp_config", message);
  };
  const isFilled = (value: unknown) => typeof value === "string" && value.trim() !== "";

  demand(type === "local" || type === "remote", "MCP config type must be local or remote");
  demand(
    !asksForOwnSecret(JSON.stringify(config)),
    "MCP config must not ask for Brivane Plenvo's own tokens or files",
  );
  if (type === "local") {
    const isCommand = Array.isArray(command) && command.length > 0 && command.every(isFilled);
    demand(isCommand, "Local MCP requires command array");
    return;
  }
  const address = typeof url === "string" ? url : "";
  demand(isFilled(url), "Remote MCP requires url");
  demand(address === address.trim(), "Remote MCP url must not include surrounding whitespace");
  demand(/^https?:\/\//i.test(address), "Remote MCP url must start with http(s)://");
  demand(URL.canParse(address), "Remote MCP requires a valid url");
}
