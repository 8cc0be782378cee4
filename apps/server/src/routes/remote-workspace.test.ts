/*
 * Adds remote workspaces through the HTTP route and checks both the answer and the configuration
 * left behind. The first test runs two real servers, one of which discovers a project on the
 * other, and then makes discovery fail in three ways. The second uses addresses that need no
 * discovery and a recording engine, which shows where engine requests go. Both rely on a new entry
 * being placed first in the list.
 */
import assert from "node:assert/strict";
import { readFile } from "node:fs/promises";
import { test } from "node:test";
import { startRecordingEngine } from "../core/engine-client/testing/recording-engine.ts";
import { type RunningServer, runServer } from "../testing/running-server.ts";

const addRemote = ({ ask }: RunningServer, body: object) =>
  ask("POST /workspaces/remote", { as: "host", body });

test("another computer's project is found by its folder, and its token stays in the file", async (t) => {
  const far = await runServer(t, { options: { token: "far-secret" } });
  const server = await runServer(t);
  const described = { baseUrl: far.address, ombrelayToken: "far-secret", directory: far.site };
  const added = await addRemote(server, described);
  const [project] = far.config.workspaces;
  // The id is built from the far server's own workspace id, so the test can work it out
  // beforehand.
  const id = `rem_${project?.id}`;
  assert.equal(added.status, 201);
  const entry = { id, name: "site", path: far.site, ombrelayHostUrl: far.address };
  // The empty object stands for the workspace that the server already had.
  assert.partialDeepStrictEqual(added.body, { activeId: id, workspaces: [entry, {}] });
  assert.doesNotMatch(JSON.stringify(added.body), /far-secret/);
  const stored = JSON.parse(await readFile(server.config.configPath, "utf8"));
  assert.equal(stored.workspaces[0].ombrelayToken, "far-secret");

  const elsewhere = await addRemote(server, { ...described, directory: "/elsewhere" });
  assert.deepEqual(
    [elsewhere.status, elsewhere.body["code"]],
    [400, "ombrelay_workspace_not_found"],
  );
  const refused = await addRemote(server, { ...described, ombrelayToken: "wrong" });
  const message = "Ombrelay workspace discovery failed (401 Unauthorized)";
  assert.deepEqual([refused.status, refused.body["message"]], [502, message]);
  // With the far server stopped, the request itself fails. It gets the same code as a refused
  // token, but by way of the catch.
  await far.stop();
  const silent = await addRemote(server, described);
  assert.deepEqual(
    [silent.status, silent.body["code"]],
    [502, "ombrelay_workspace_discovery_failed"],
  );
  // The one workspace from the start and the one added: the three failures left nothing behind.
  assert.equal(server.config.workspaces.length, 2);
});

test("an address that names its workspace is added without asking, and takes no engine's place", async (t) => {
  const ownEngine = await startRecordingEngine(t);
  const server = await runServer(t, { options: { opencodeBaseUrl: ownEngine.baseUrl } });
  // Names under .invalid never resolve, so this can succeed only if nobody is asked. The scheme is
  // in capitals to show that it is accepted and stored in lower case.
  await addRemote(server, { baseUrl: "HTTP://far.invalid:8787/w/abc", displayName: "Far" });
  const baseUrl = "http://far.invalid:8787";
  const entry = { id: "rem_abc", name: "Far", path: "", baseUrl, ombrelayHostUrl: baseUrl };
  assert.partialDeepStrictEqual(server.config.workspaces[0], entry);

  await addRemote(server, { baseUrl, remoteType: "opencode", directory: "/data" });
  const engine = { name: "Remote workspace", remoteType: "opencode", baseUrl, path: "/data" };
  assert.partialDeepStrictEqual(server.config.workspaces[0], engine);
  // A remote engine is now first in the list, yet the request must still reach the server's own
  // engine.
  await server.ask("GET /opencode/global/event");
  assert.deepEqual(
    ownEngine.asked.map(({ request }) => request),
    ["GET /global/event"],
  );
  const other = await addRemote(server, { baseUrl: "file:///etc" });
  assert.deepEqual([other.status, other.body["code"]], [400, "invalid_payload"]);
});
