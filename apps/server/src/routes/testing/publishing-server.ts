// A server whose artifacts port leads to a small cloud in memory.
import { randomUUID } from "node:crypto";
import { mkdir, writeFile } from "node:fs/promises";
import { dirname, join } from "node:path";
import type { TestContext } from "node:test";
import type { ArtifactsPort, CloudAnswer } from "../../core/desktop-slots/artifacts-port.ts";
import { runServer } from "../../testing/running-server.ts";

/** An `Error` is thrown, and a function called, instead of answered. */
type Given<Answer> = Answer | Error | (() => Promise<Answer>);

type Upload = Parameters<ArtifactsPort["publish"]>[0];

/**
 * The port's functions read `cloud` when they are called, so a test can change a field between two
 * requests, long after the server has started.
 */
export async function runPublishingServer(t: TestContext) {
  /** By member and key. */
  const artifacts = new Map<string, { id: string; version: number }>();
  /** A test changes these. */
  const cloud = {
    capabilities: { status: 200, json: { available: true } } as Given<CloudAnswer>,
    desktopConfig: { telemetryLevel: "off" } as Given<object>,
    artifact: { status: 200, json: { records: { others: 0 } } } as Given<CloudAnswer>,
    member: "ada",
    /** Further fields of the response to a publish. */
    publishedAlso: {},
    uploads: [] as (Upload & Parameters<ArtifactsPort["publish"]>[1])[],
    /** Thrown in place of the next responses, after the cloud has taken the upload. */
    lostAnswers: [] as Error[],
    withdrawals: [] as { id: string; via: string }[],
    artifacts,
  };
  // Because this is async, a given `Error` reaches the caller as a rejected promise. A function is
  // called anew for each request, so it can answer differently each time or keep the server
  // waiting.
  async function answered<Answer>(given: Given<Answer>): Promise<Answer> {
    if (given instanceof Error) throw given;
    return given instanceof Function ? given() : given;
  }

  // With the member in the key, the same path is another artifact for another member: "ada
  // news.html" and "bob news.html" have separate ids and versions.
  const ownKey = (pathKey: string) => `${cloud.member} ${pathKey}`;
  const artifactsPort: Partial<ArtifactsPort> = {
    memberId: () => cloud.member,
    capabilities: () => answered(cloud.capabilities),
    desktopConfig: () => answered(cloud.desktopConfig),
    async publish(body, options) {
      // Noted before anything can fail, so an upload whose answer gets lost is in the list too.
      cloud.uploads.push({ ...body, ...options });
      // A first publish finds no entry, so it gets a new id and counts from 0, which is stored as
      // version 1. The next one under this key keeps the id and becomes version 2.
      const { id = randomUUID(), version = 0 } = artifacts.get(ownKey(body.pathKey)) ?? {};
      artifacts.set(ownKey(body.pathKey), { id, version: version + 1 });
      // Must come after the artifact is stored: the server then sees a failure although the cloud
      // has the new version. Each error is used up by one publish, and an empty list lets the
      // answer through.
      const lost = cloud.lostAnswers.shift();
      if (lost) throw lost;
      const json = {
        id,
        link: `https://console.test/a/${id}`,
        version: version + 1,
        access: "owner",
      };
      // Spread last, so a test can also override a field such as `access`.
      return { status: 201, json: { ...json, ...cloud.publishedAlso } };
    },
    // A hit gives a list of one. For a miss, `[[]].flat()` leaves an empty list.
    findByPath: async (key) => ({
      status: 200,
      json: { items: [artifacts.get(ownKey(key)) ?? []].flat() },
    }),
    // Searches by id through the entries of all members, since the withdrawal names no path. An id
    // that isn't there gets a 204 as well.
    async withdraw(withdrawal) {
      cloud.withdrawals.push(withdrawal);
      for (const [key, { id }] of artifacts) if (id === withdrawal.id) artifacts.delete(key);
      return { status: 204, json: null };
    },
    read: {
      consoleOrigin: async () => "https://console.test",
      get: () => answered(cloud.artifact),
    } as unknown as ArtifactsPort["read"],
  };
  const server = await runServer(t, { artifactsPort });
  const at = (path: string) => join(server.site, path);

  const project = `/workspace/${server.config.workspaces[0]?.id}`;
  return {
    ...server,
    cloud,
    at,
    // Writes to the disk directly, without a request, so the server isn't told of these files.
    async write(files: Record<string, string | Buffer>) {
      for (const [path, content] of Object.entries(files)) {
        await mkdir(dirname(at(path)), { recursive: true });
        await writeFile(at(path), content);
      }
    },
    /** As the agent, unless `as` is "window". */
    publish: (path: string, { as = "client", ...more }: Record<string, unknown> = {}) =>
      server.ask("POST /app/artifacts/publish", {
        as: String(as),
        body: { path: at(path), ...more },
      }),
    // The body goes out as it is: unlike in `publish`, a path in it isn't resolved against the
    // project.
    withdraw: (body: object, as = "client") =>
      server.ask("POST /app/artifacts/withdraw", { as, body }),
    // The default here is the window, while publishing and withdrawing default to the agent.
    approve: (body: object, as = "window") =>
      server.ask("POST /app/artifacts/approvals", { as, body }),
    refresh: async () => (await server.ask("POST /app/artifacts/capability/refresh")).body,
    // Encoded because a path can hold characters such as "&" or "#", which would cut the query
    // short.
    badge: async (path: string) =>
      (await server.ask(`GET /app/artifacts/published?path=${encodeURIComponent(at(path))}`)).body,
    async listed() {
      const { body } = await server.ask(`GET ${project}/artifacts`);
      return body["items"] as Record<string, unknown>[];
    },
    /** Renames in the project's folder, as the window's panel does. */
    async renameInPanel(from: string, to: string) {
      // The session has to be opened first, as its id is part of the address that takes the
      // operations.
      const { session } = (await server.ask(`POST ${project}/files/sessions`, { body: {} })).body;
      const operations = [{ type: "rename", from, to }];
      const { id } = session as { id: string };
      await server.ask(`POST /files/sessions/${id}/ops`, { body: { operations } });
    },
    /** Tells the server of a rename that was made. */
    noteRename: (from: string, to: string) =>
      server.ask(`POST ${project}/artifacts/rename`, { body: { from, to } }),
  };
}
