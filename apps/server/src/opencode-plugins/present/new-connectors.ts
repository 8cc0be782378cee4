// A connector that the member adds is connected at once, but the engine reads the rule that makes its
// tools ask only at the next reload. Until then they would run unasked, so they are refused.
import { isRecord } from "@ombrelay/foundation/values/plain-object";
import { canBeToolOf, isAskedAboutMcpServer } from "@ombrelay/types/mcp-tool-names";
import { rulesFor } from "./engine-permission.ts";
import type { PresentContext, PresentFeature } from "./feature.ts";
import { connectorNotReadyRefusal } from "./refusals.ts";

export function createNewConnectors({ client }: Pick<PresentContext, "client">): PresentFeature {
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

  return {
    async beforeCall({ tool }) {
      // The app's own tools too: one of a connector "web" may have taken the name "web_open".
      if (!tool.includes("_")) return;
      const loaded = (await config) ?? (await read("/config"));
      config = Promise.resolve(loaded);
      if (rulesFor(loaded["permission"], tool).length > 0) return;
      const servers = Object.keys(await read("/mcp")).filter(isAskedAboutMcpServer);
      const server = servers.find((name) => canBeToolOf(name, tool));
      if (server) throw new Error(connectorNotReadyRefusal(server));
    },
  };
}
