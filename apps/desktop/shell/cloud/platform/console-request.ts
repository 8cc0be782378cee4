/*
 * Carries a page's wish to open the console in two steps. The first reduces untyped input to known
 * fields, turning a bad value into null or a default; the second picks the fields that name the
 * subject and throws when they are unusable. Requests from the shell's own code skip the first
 * step, so the second checks the destination again.
 */
import { fieldsOf } from "@ombrelay/foundation/values/plain-object";
import { nonBlank } from "@ombrelay/foundation/values/texts";
import type { ConsoleDestination, ConsoleRequest } from "@ombrelay/types/desktop/cloud";
import { isArtifactId } from "../artifact-id.ts";
import { vantorError } from "./vantor-errors.ts";

export const CONSOLE_DESTINATIONS: readonly ConsoleDestination[] = [
  "org-settings",
  "dashboard",
  "mcp-connection",
  "artifact",
  "connector-catalogue",
];

/** What of the page's input may reach `openConsole`. */
export function consoleRequestFromRenderer(input: unknown): ConsoleRequest {
  const fields = fieldsOf(input);
  const text = (name: string) => nonBlank(fields[name]) ?? null;
  const destination =
    CONSOLE_DESTINATIONS.find((known) => known === fields["destination"]) ?? "dashboard";
  const [orgId, mcpServerUrl] = [text("orgId"), text("mcpServerUrl")];
  // An unusable artifact id stays as null instead of changing the destination, so that
  // `destinationFields` can answer with `invalid_artifact_id`.
  return {
    destination,
    ...(orgId && { orgId }),
    ...(destination === "mcp-connection" && {
      mcpConnectionId: text("mcpConnectionId"),
      ...(mcpServerUrl && { mcpServerUrl, mcpServerName: text("mcpServerName") }),
    }),
    ...(destination === "artifact" && {
      artifactId: isArtifactId(fields["artifactId"]) ? fields["artifactId"] : null,
    }),
  };
}

/** The fields of the handoff that name the destination's subject. Throws when one is missing. */
export function destinationFields(request: ConsoleRequest) {
  const { destination = "dashboard", mcpConnectionId, mcpServerUrl, artifactId } = request;
  if (!CONSOLE_DESTINATIONS.includes(destination)) throw vantorError("invalid_console_destination");
  if (destination === "artifact") {
    if (!isArtifactId(artifactId)) throw vantorError("invalid_artifact_id");
    return { artifactId };
  }
  if (destination !== "mcp-connection") return {};
  // A known connection wins over a server address, which serves only when there is no connection
  // id.
  if (mcpConnectionId) return { mcpConnectionId };
  if (!mcpServerUrl) throw vantorError("missing_mcp_connection_id");
  return { mcpServerName: request.mcpServerName ?? null, mcpServerUrl };
}
