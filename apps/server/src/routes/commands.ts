// The member's commands, which every workspace shares.

import { textOf } from "@ombrelay/foundation/values/texts";
import { sanitizeCommandName } from "../agent/skills/command-names.ts";
import {
  commandFile,
  deleteCommand,
  listCommands,
  repairCommands,
  upsertCommand,
} from "../agent/skills/commands.ts";
import { workspaceWrite } from "../core/changes/write-steps.ts";
import { requireHost } from "../core/http/authentication.ts";
import { jsonResponse } from "../core/http/errors.ts";
import { projectCommandsDir } from "../core/workspaces/chat-folders.ts";
import type { WorkspaceNeeds } from "./needs.ts";
import type { RouteHandlers } from "./table.ts";

export const createCommandRoutes = ({
  config,
  workspaceOf,
  resolveWorkspace,
}: WorkspaceNeeds): RouteHandlers => ({
  "GET /workspace/:id/commands": async (context) => {
    const { url, request, tokens, reloadEvents } = context;
    const scope = url.searchParams.get("scope") === "global" ? "global" : "workspace";
    if (scope === "global") await requireHost(request, config, tokens);
    await workspaceOf(context);
    await repairCommands({ config, reloadEvents });
    return jsonResponse({ items: await listCommands(scope) });
  },

  "POST /workspace/:id/commands": workspaceWrite(resolveWorkspace, async ({ readBody }) => {
    const body = await readBody();
    const { subtask } = body;
    const given = (field: string) => textOf(body[field]) || undefined;
    const name = given("name") ?? "";
    return {
      action: "commands.upsert",
      approval: { summary: `Upsert command ${name}`, paths: [await commandFile(name)] },
      async change() {
        const path = await upsertCommand({
          name,
          template: given("template") ?? "",
          description: given("description"),
          agent: given("agent"),
          model: given("model"),
          subtask: typeof subtask === "boolean" ? subtask : undefined,
        });
        return {
          audit: { target: path, summary: `Upserted command ${name}` },
          reload: [changed(name, "updated", path)],
          answer: async () => ({ items: await listCommands() }),
        };
      },
    };
  }),

  "DELETE /workspace/:id/commands/:name": workspaceWrite(resolveWorkspace, async ({ params }) => {
    const { name = "" } = params;
    const path = await commandFile(name);
    return {
      action: "commands.delete",
      approval: { summary: `Delete command ${name}`, paths: [path] },
      async change() {
        await deleteCommand(name);
        return {
          audit: { target: projectCommandsDir(), summary: `Deleted command ${name}` },
          reload: [changed(name, "removed", path)],
          answer: () => ({ ok: true }),
        };
      },
    };
  }),
});

const changed = (name: string, action: "updated" | "removed", path: string) => ({
  reason: "commands" as const,
  trigger: { type: "command" as const, name: sanitizeCommandName(name), action, path },
});
