// The engine reads its permission rules only at a reload, which waits until no chat is at work. What
// has become stricter since is refused here: the tools of a new connector, which would run unasked,
// those that the member has blocked or wants to be asked about, and folders taken off the project.
import { resolve } from "node:path";
import { readJsonObject } from "@ombrelay/foundation/files/json-object";
import { environmentValue } from "@ombrelay/foundation/process/environment-values";
import { isRecord } from "@ombrelay/foundation/values/plain-object";
import {
  canBeToolOf,
  isAskedAboutMcpServer,
  isEngineBuiltInPermission,
} from "@ombrelay/types/mcp-tool-names";
import { isInsideAny } from "../../core/added-folders/inside.ts";
import { externalDirectoryKey } from "../../core/engine-client/folder-pattern.ts";
import { ruleAction, rulesFor } from "../../core/engine-client/permission-rules.ts";
import {
  connectorNotReadyRefusal,
  folderTakenOffRefusal,
  toolTakenBackRefusal,
} from "../folder-guards/refusals.ts";
import { commandFolder, judgePlaces, type ToolCall } from "../folder-guards/tool-calls.ts";
import type { PresentContext, PresentFeature } from "./feature.ts";

const FOLDERS = "external_directory";

type Needs = Pick<PresentContext, "client" | "env" | "directory" | "reachOf">;

export function createStricterRules({ client, env, directory, reachOf }: Needs): PresentFeature {
  async function read(path: string) {
    const { data, error } = await client.call("GET", path);
    if (isRecord(data)) return data;
    const message =
      "The engine did not say which rules apply to this tool, so it was not used. Try the call once more.";
    throw new Error(message, { cause: error });
  }

  // Read as the plugin loads: a running turn keeps the rules of its own instance, while after a
  // reload the engine would return the next instance's. Not awaited, as the engine waits for us.
  let config = read("/config").catch(() => undefined);

  /** The rules that the engine is going to read; undefined when they can't be read. */
  function readNewest(): unknown {
    const file = environmentValue(env, "OPENCODE_CONFIG");
    return file && readJsonObject(file)?.["permission"];
  }

  async function refuseNewConnector(tool: string) {
    const servers = Object.keys(await read("/mcp")).filter(isAskedAboutMcpServer);
    const server = servers.find((name) => canBeToolOf(name, tool));
    if (server) throw new Error(connectorNotReadyRefusal(server));
  }

  async function refuseFoldersTakenOff(call: ToolCall, loaded: unknown, newest: unknown) {
    const [before, now] = [loaded, newest].map((block) =>
      rulesFor(block, FOLDERS).map(([pattern, action]) => ({
        permission: FOLDERS,
        pattern,
        action: String(action),
      })),
    );
    if (!before || !now || JSON.stringify(before) === JSON.stringify(now)) return;
    const allows = (rules: typeof now, path: string) =>
      ruleAction(rules, FOLDERS, externalDirectoryKey(path)) === "allow";
    const paths = call.tool === "bash" ? [commandFolder(call.args), ...call.paths] : call.paths;
    await judgePlaces(call, paths, async (place, path) => {
      const isOpen = allows(now, place) || allows(now, resolve(directory, path));
      if (isOpen || !allows(before, place)) return;
      // The member may have given the folder to this chat as well.
      const { added } = await reachOf(call.sessionID);
      if (!(await isInsideAny(added, place))) throw new Error(folderTakenOffRefusal(place));
    });
  }

  return {
    async beforeCall(call) {
      const { tool } = call;
      let loaded = await config;
      // The app's own tools too: one of a connector "web" may have taken the name "web_open".
      if (tool.includes("_")) {
        loaded ??= await read("/config");
        config = Promise.resolve(loaded);
        if (rulesFor(loaded["permission"], tool).length === 0) await refuseNewConnector(tool);
      }
      const newest = readNewest();
      if (!loaded || !newest) return;
      const [before, now] = [loaded["permission"], newest].map(
        (block) => rulesFor(block, tool).at(-1)?.[1],
      );
      const isStricter =
        before !== now && (now === "deny" || (now === "ask" && before === "allow"));
      // Of the app's own tools, the organisation's switches and publish policy say more.
      if (isStricter && !isEngineBuiltInPermission(tool)) {
        throw new Error(toolTakenBackRefusal(tool));
      }
      await refuseFoldersTakenOff(call, loaded["permission"], newest);
    },
  };
}
