// The panels Skills, Plugins, Apps and Config.
import { path } from "./address.ts";
import { byId, onClick, setStatus } from "./elements.ts";
import { createList } from "./list.ts";
import { apiFetch, post, remove } from "./requests.ts";

type Skill = { name: string; description?: string };
type Plugin = { spec: string; source: string; scope?: string };
type McpServer = { name: string; disabledByTools?: boolean };
type Approval = { id: string; action: string; summary?: string };

export function createWorkspaceLists(workspaceId: string) {
  // The skills, plugins, servers and inbox live under this address. Approvals don't: their
  // addresses name no workspace.
  const workspace = path`/workspace/${workspaceId}`;

  const listSkills = createList<Skill>({
    id: "skill-list",
    from: `${workspace}/skills`,
    rowOf: ({ name, description }) => ({
      title: name,
      detail: description,
      buttons: [
        {
          name: "Delete",
          look: "danger",
          press: () => remove(workspace + path`/skills/${name}`),
          otherwise: "Delete failed",
        },
      ],
    }),
    whenEmpty: "No skills found.",
    whenFailed: "Skills unavailable",
  });

  const listPlugins = createList<Plugin>({
    id: "plugin-list",
    from: `${workspace}/plugins`,
    // A source "config" with a scope "project" reads "config / project". Only plugins from the
    // config can be removed here; the others show the button switched off.
    rowOf: ({ spec, source, scope }) => ({
      title: spec,
      detail: scope ? `${source} / ${scope}` : source,
      buttons: [
        {
          name: "Remove",
          look: "danger",
          isOff: source !== "config",
          press: () => remove(workspace + path`/plugins/${spec}`),
          otherwise: "Remove failed",
        },
      ],
    }),
    whenEmpty: "No plugins.",
    whenFailed: "Plugins unavailable",
  });

  const listMcpServers = createList<McpServer>({
    id: "app-list",
    from: `${workspace}/mcp`,
    // Without buttons the rows are read-only. A server that lacks the flag counts as enabled.
    rowOf: ({ name, disabledByTools }) => ({
      title: name,
      detail: disabledByTools ? "disabled" : "enabled",
    }),
    whenEmpty: "No MCP servers.",
    whenFailed: "MCP unavailable",
  });

  const listApprovals = createList<Approval>({
    id: "approval-list",
    from: "/approvals",
    // Both buttons post to the same address and differ only in the reply. The helper gives them
    // their action and failure text, and the list reloads once the reply is accepted.
    rowOf: ({ id, action, summary }) => {
      const answer = (reply: "allow" | "deny") => ({
        press: () => post(path`/approvals/${id}`, { reply }),
        otherwise: "Approval failed",
      });
      return {
        title: action,
        detail: summary,
        buttons: [
          { name: "Allow", look: "primary", ...answer("allow") },
          { name: "Deny", look: "danger", ...answer("deny") },
        ],
      };
    },
    whenEmpty: "No pending approvals.",
    whenFailed: "Approvals unavailable",
  });

  async function addPlugin() {
    const field = byId<HTMLInputElement>("plugin-spec");
    const spec = field.value.trim();
    // An empty field is reported directly and sends nothing, so the failure text given to onClick
    // isn't used.
    if (!spec) return setStatus("plugin spec required", "bad");
    await post(`${workspace}/plugins`, { spec });
    // Cleared only after the server has accepted the plugin; after a failure the typed text is
    // still there to correct.
    field.value = "";
    // A failed reload is shown inside the list and doesn't throw, so the success message below
    // still appears, and rightly: the plugin was added.
    await listPlugins();
    setStatus("Plugin added", "good");
  }

  async function upload() {
    // Only the first picked file is sent.
    const file = byId<HTMLInputElement>("file").files?.[0];
    if (!file) return setStatus("Pick a file first", "bad");
    const body = new FormData();
    body.append("file", file);
    // This can't go through post, which would turn the form into the JSON text "{}" and lose the
    // file.
    await apiFetch(`${workspace}/inbox`, { method: "POST", body });
    setStatus("Uploaded", "good");
  }

  // The approvals list isn't handed out: it loads on its refresh button and after an answered
  // approval, not when a tab is opened.
  return {
    listSkills,
    listPlugins,
    listMcpServers,
    listen() {
      onClick("refresh-skills", listSkills);
      onClick("refresh-plugins", listPlugins);
      onClick("add-plugin", addPlugin, "plugin add failed");
      onClick("refresh-apps", listMcpServers);
      onClick("refresh-approvals", listApprovals);
      onClick("upload", upload, "Upload failed");
    },
  };
}
