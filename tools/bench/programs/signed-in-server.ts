// The server as the desktop runs it, with a member signed in: without one there are no model calls.
import { join } from "node:path";

const [folder = "", upstream, token] = process.argv.slice(2);
process.env["OMBRELAY_MACHINE_ROOT"] = join(folder, "machine");
process.env["OMBRELAY_CONTENT_ROOT"] = join(folder, "content");
// Must be set before the modules that use the address are loaded.
process.env["BRIVANE_UPSTREAM_BASE"] = `http://127.0.0.1:${upstream}/v1`;
const { startEmbeddedServer } = await import("ombrelay-server");
const { writeOmbrelayAppConfig } = await import(
  "../../../apps/server/src/core/state/settings-documents.ts"
);

const server = await startEmbeddedServer({
  workspaces: [folder],
  port: 0,
  token,
  logRequests: false,
  brivaneAccessToken: async () => "member-token",
});
await writeOmbrelayAppConfig(server.config, (stored) => ({ ...stored, brivaneOrgId: "org-1" }));
process.once("disconnect", () => process.exit());
process.send?.(server.port);
