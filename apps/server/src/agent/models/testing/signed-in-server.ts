// A whole server that asks the stand-in cloud for its models, with a member signed in.
import { after, type TestContext } from "node:test";
import { startCloud } from "cloud-stand-in";
import { setBrivaneAccessTokenProvider } from "../../../core/desktop-slots/access-token.ts";

export const cloud = await startCloud();
after(() => cloud.stop());
// Must be set before the modules that use the address are loaded.
process.env["BRIVANE_UPSTREAM_BASE"] = cloud.modelApi;
const { runServer } = await import("../../../testing/running-server.ts");

/** The server, bound to the member's organisation unless another is named. */
export async function runSignedInServer(t: TestContext, organization = cloud.organizationId) {
  const server = await runServer(t, { artifactsPort: {} });
  setBrivaneAccessTokenProvider(async () => cloud.accessToken);
  const bound = await server.ask("PATCH /app/config", {
    as: "window",
    body: { ombrelay: { brivaneOrgId: organization } },
  });
  if (bound.status !== 200) throw new Error(JSON.stringify(bound.body));
  return { ...server, path: `/workspace/${server.config.workspaces[0]?.id}` };
}
