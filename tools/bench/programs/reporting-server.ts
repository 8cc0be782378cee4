// The server as the desktop runs it, before a running engine and with a telemetry relay. Asked by a
// message, it reports the bytes of memory that it has in use.
import { join } from "node:path";
import { setFlagsFromString } from "node:v8";
import { runInNewContext } from "node:vm";
import type { TelemetryLevel } from "@ombrelay/telemetry";

const [folder = "", token = "", engine, relay, level] = process.argv.slice(2);
process.env["OMBRELAY_MACHINE_ROOT"] = join(folder, "machine");
process.env["OMBRELAY_CONTENT_ROOT"] = join(folder, "content");
const { startEmbeddedServer } = await import("ombrelay-server");
const { writeOmbrelayAppConfig } = await import(
  "../../../apps/server/src/core/state/settings-documents.ts"
);

const unused = () => Promise.reject(new Error("The bench publishes nothing."));
const server = await startEmbeddedServer({
  workspaces: [folder],
  port: 0,
  token,
  logRequests: false,
  opencodeBaseUrl: `http://127.0.0.1:${engine}`,
  brivaneAccessToken: async () => "member-token",
  artifacts: {
    memberKey: token,
    capabilities: unused,
    publish: unused,
    withdraw: unused,
    findByPath: unused,
  },
  telemetry: {
    target: { tesselApiUrl: `http://127.0.0.1:${relay}`, environment: "staging" },
    readCeiling: async () => level as TelemetryLevel,
    usage: {},
  },
});
await writeOmbrelayAppConfig(server.config, (stored) => ({ ...stored, brivaneOrgId: "org-1" }));

process.on("message", () => {
  setFlagsFromString("--expose-gc");
  runInNewContext("gc")();
  const { heapUsed, external } = process.memoryUsage();
  process.send?.(heapUsed + external);
});
process.once("disconnect", () => process.exit());
process.send?.(server.port);
