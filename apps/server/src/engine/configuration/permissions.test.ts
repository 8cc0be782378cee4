import assert from "node:assert/strict";
import { test } from "node:test";
import { type Roots, resolveRoots } from "@ombrelay/foundation/layout/folder-layout";
import { actionFor, rulesOf } from "../../../../../stand-ins/engine/src/permissions/rules.ts";
import type { WorkspaceInfo } from "../../core/config/workspace-info.ts";
import type { McpToolSettings } from "../../core/state/app-rows.ts";
import type { RuntimeOpencodeConfig } from "../../core/state/engine-record.ts";
import {
  claudeFolderDenials,
  plenvoFolderPermissions,
  workspaceFolderPermissions,
} from "./permissions.ts";
import { buildOmbrelayRuntimeConfigObjectFromSnapshot, type RenderOptions } from "./render.ts";

/**
 * The layout gets an empty environment, so that it follows from the platform and the home folder.
 * On Linux this puts the app's own folder at /home/kim/app, which several cases ask about.
 */
const layout = (platform: NodeJS.Platform, home: string): Roots =>
  resolveRoots({ platform, env: {}, home, userData: `${home}/app` });
const roots = layout("linux", "/home/kim");

const project = (path: string, more: Partial<WorkspaceInfo> = {}) =>
  ({ id: path, path, name: "", workspaceType: "local", ...more }) as WorkspaceInfo;

const projects = [
  project("/projects/site", { extraFolders: ["/projects/texts"] }),
  project("/projects/a*b?"),
  project("/projects/away", { workspaceType: "remote" }),
  project("/home/kim/app/content"),
];
/**
 * Without a scratch root here, the case for `roots.agent.scratch` rests on the rule from
 * `plenvoFolderPermissions`.
 */
const agentArea = { scratchRoot: undefined, inboxRoot: roots.agent.inbox };

/**
 * The rail counts as offered without an `enabled` field; one case adds `enabled: false` and
 * expects the denial.
 */
const RAIL = { type: "remote", url: "https://console.example/mcp" };
const always = (server: string, tool: string): McpToolSettings => ({
  [server]: { [tool]: "always_allow" },
});
/**
 * The cases pick server names that collide with the app's permissions. A tool is asked for as
 * server, underscore, tool, so the tool "directory" of a server "external" reads as
 * `external_directory`, and a rule for all tools of "execute" also matches `execute_capability`.
 */
const localServer = (name: string) => ({ [name]: { type: "local", command: ["x"] } });

type Case = {
  asked: [permission: string, pattern?: string];
  gives: "allow" | "ask" | "deny";
  because: string;
  record?: RuntimeOpencodeConfig;
  options?: RenderOptions;
};

const folder = (path: string): Case["asked"] => ["external_directory", `${path}/*`];
/**
 * This one control denies `bash` and `run_attached_file` alike, although the second otherwise
 * asks.
 */
const NO_SHELL = { orgControls: { allowShellCommands: false } };

/**
 * Many cases pit two layers against each other. "/home/kim/app/content" is denied with the app's
 * folder but allowed again by the later project rules, and "/home/kim/app/stored" by the record's
 * rules, which also come after the app's own. The administrator's denials come last of all, so
 * they beat even a tool that the member always allows.
 */
const cases: Case[] = [
  {
    asked: ["offer_report", "bug"],
    gives: "ask",
    because: "the offer is a question to the member",
  },
  { asked: folder("/projects/site"), gives: "allow", because: "the member picked it" },
  { asked: folder("/projects/site/deep/down"), gives: "allow", because: "it lies in a project" },
  { asked: folder("/projects/texts"), gives: "allow", because: "a project has it too" },
  { asked: folder("/projects/site-2"), gives: "ask", because: "it is a project's neighbour" },
  { asked: folder("/projects/away"), gives: "ask", because: "that project is on another computer" },
  { asked: folder("/projects/a*b?"), gives: "allow", because: "a name may hold wildcards" },
  {
    asked: folder("/projects/a-long-name-b1"),
    gives: "ask",
    because: "such a name means one folder",
  },
  { asked: folder("/home/kim/app"), gives: "deny", because: "it is the app's own" },
  { asked: folder(roots.agent.scratch), gives: "allow", because: "it is there for the agent" },
  {
    asked: folder(`${roots.engine.data}/tool-output`),
    gives: "allow",
    because: "it is long output",
  },
  {
    asked: folder("/home/kim/app/content"),
    gives: "allow",
    because: "the member picked it after all",
  },
  {
    asked: folder("/home/kim/.claude/skills"),
    gives: "deny",
    because: "it is another assistant's",
  },
  {
    asked: folder("/home/kim/app/stored"),
    gives: "allow",
    because: "the record opens it",
    record: { permission: { external_directory: { "/home/kim/app/stored/*": "allow" } } },
  },

  { asked: ["publish"], gives: "allow", because: "artifacts are offered" },
  {
    asked: ["publish"],
    gives: "ask",
    because: "that is the organisation's policy",
    record: { permission: { publish: "ask" } },
  },
  { asked: ["withdraw", "art_1"], gives: "allow", because: "a page can always be taken back" },
  { asked: ["withdraw", "records:art_1"], gives: "ask", because: "others wrote records there" },
  {
    asked: ["withdraw", "art_1"],
    gives: "deny",
    because: "artifacts are not offered",
    options: { artifactsOffered: false },
  },

  { asked: ["execute_capability"], gives: "deny", because: "there is no rail" },
  {
    asked: ["execute_locked_capability"],
    gives: "ask",
    because: "there is a rail",
    record: { mcp: { "brivane-cloud": RAIL } },
  },
  {
    asked: ["execute_capability"],
    gives: "deny",
    because: "the rail is switched off",
    record: { mcp: { "brivane-cloud": { ...RAIL, enabled: false } } },
  },
  {
    asked: ["brivane-cloud_execute_capability"],
    gives: "deny",
    because: "the app's own tool takes its place",
    record: { mcp: { "brivane-cloud": RAIL } },
  },

  {
    asked: ["docs_read"],
    gives: "ask",
    because: "no choice was made",
    record: { mcp: localServer("docs") },
  },
  {
    asked: ["docs_read"],
    gives: "allow",
    because: "the member always allows it",
    record: { mcp: localServer("docs") },
    options: { mcpToolSettings: always("docs", "read") },
  },
  {
    asked: folder("/projects/site-2"),
    gives: "ask",
    because: "a server's tool of that name opens no folder",
    record: { mcp: localServer("external") },
    options: { mcpToolSettings: always("external", "directory") },
  },
  {
    asked: folder("/home/kim/app"),
    gives: "deny",
    because: "a server's name opens no folder either",
    record: { mcp: localServer("external") },
  },
  {
    asked: ["execute_capability"],
    gives: "deny",
    because: "a server's name brings no capability back",
    record: { mcp: localServer("execute") },
  },
  {
    asked: ["brivane-cloud_execute_capability"],
    gives: "deny",
    because: "no other server's tool stands for the rail's",
    record: { mcp: localServer("brivane-cloud_execute") },
    options: { mcpToolSettings: always("brivane-cloud_execute", "capability") },
  },

  {
    asked: ["run_attached_file", "/x"],
    gives: "ask",
    because: "a file's program is never trusted",
  },
  { asked: ["bash", "ls"], gives: "deny", because: "the administrator said so", options: NO_SHELL },
  {
    asked: ["run_attached_file", "/x"],
    gives: "deny",
    because: "it is a shell command too",
    options: NO_SHELL,
  },
  {
    asked: ["computer-use_click"],
    gives: "deny",
    because: "the administrator's word stands against the member's",
    record: { mcp: localServer("computer-use") },
    options: {
      mcpToolSettings: always("computer-use", "click"),
      orgControls: { allowComputerUse: false },
    },
  },
];

for (const { asked, gives, because, record = {}, options } of cases) {
  test(`${asked.join(" ")}: ${gives}, since ${because}`, () => {
    // A case's options are spread last, so an option replaces the shared value of that name and
    // isn't merged with it.
    const { permission } = buildOmbrelayRuntimeConfigObjectFromSnapshot(record, {
      ownFolders: { ...claudeFolderDenials(roots), ...plenvoFolderPermissions(roots) },
      folders: workspaceFolderPermissions(projects, agentArea),
      ...options,
    });
    const [name, pattern = "*"] = asked;
    // Looking up the permission by its key would miss wildcard rules and their order, so the
    // matcher has to decide.
    assert.equal(actionFor(rulesOf(permission), name, pattern), gives);
  });
}

test("each system's folders are named the way the engine reads them", () => {
  // The home folder is given with backslashes, but the keys must have forward slashes throughout,
  // or the engine's patterns wouldn't match them.
  const windows = layout("win32", "C:\\Users\\kim");
  assert.equal(claudeFolderDenials(windows)["C:/Users/kim/.claude/*"], "deny");
  assert.ok(Object.keys(plenvoFolderPermissions(windows)).every((key) => !key.includes("\\")));
  const mac = Object.keys(claudeFolderDenials(layout("darwin", "/Users/kim")));
  // The star after "Claude" has to survive. `claudeFolderDenials` therefore doesn't use
  // `folderKey`, which would turn it into "?" and match only one more character.
  assert.ok(mac.includes("/Users/kim/Library/Application Support/Claude*/*"));
});
