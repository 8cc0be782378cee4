/** The platform API's routes for published pages. */
import type { Artifact, ArtifactStore, Caller } from "../artifacts/store.ts";
import { uploadOf } from "../artifacts/upload.ts";
import type { Members, Organization } from "../members.ts";
import { platformService } from "../platform.ts";
import { isJsonObject, jsonBodyOf, Refusal } from "../service.ts";

/**
 * Counted over all collections of one import together, not for each of them.
 */
const IMPORT_MAX_RECORDS = 500;
const IMPORT_MAX_BYTES = 1024 * 1024;

/**
 * What a handler gets: the caller as the store wants it, plus the parts of the request. `id` is
 * empty on routes that name none.
 */
type Call = Caller & { request: Request; id: string; query: URLSearchParams };

export function createArtifacts({ members, store }: { members: Members; store: ArtifactStore }) {
  // Wraps a handler so that it runs only while artifacts are offered. The settings are read on
  // every call, so a switch takes effect with the next request, and the 404 comes before the
  // member check in here.
  const offered =
    (respond: (call: Call) => Response | Promise<Response>) =>
    (request: Request, { id = "" }: Record<string, string>, organization: Organization) => {
      if (!store.settings().isOffered) throw new Refusal(404, "not_found", "No artifacts here.");
      const query = new URL(request.url).searchParams;
      return respond({ member: members.check(request), organization, request, id, query });
    };

  // Builds on `offered`, so the switch and the member check come first. Then the store opens the
  // artifact for this caller, and the handler runs only if that did not throw.
  const opened = (respond: (artifact: Artifact, call: Call) => Response | Promise<Response>) =>
    offered((call) => respond(store.open(call, call.id), call));

  return platformService(members, {
    "GET /v1/artifacts/capabilities": offered(() => {
      const { policy, maxFiles, maxVersionBytes } = store.settings();
      return Response.json({
        available: true,
        publish: policy,
        limits: { maxFiles, maxVersionBytes },
      });
    }),

    "POST /v1/artifacts": offered(async (call) => {
      const upload = uploadOf(await jsonBodyOf(call.request));
      const isMoved = call.query.get("for") === "move";
      const { artifact, dataRules } = store.publish(call, upload, { isMoved });
      const { id, link, version, access } = artifact;
      // "off" tells the caller that the page has data rules while the store may not keep data.
      // Otherwise the value is undefined, and JSON leaves the field out.
      const pageData = dataRules.length > 0 && !store.settings().mayKeepData ? "off" : undefined;
      return Response.json({ id, link, version, access, dataRules, pageData }, { status: 201 });
    }),

    "GET /v1/artifacts": offered((call) => {
      const found = store.findByKey(call, call.query.get("pathKey") ?? "");
      // The answer is a list of one id or none, so an unknown key gives an empty list and no
      // error.
      return Response.json({ items: found ? [{ id: found.id }] : [] });
    }),

    "DELETE /v1/artifacts/:id": offered(async (call) => {
      const { via } = await jsonBodyOf(call.request);
      // `via` is only checked here; it is not handed on to the store.
      if (via !== "member" && via !== "agent")
        throw new Refusal(400, "invalid_via", "Say who asks.");
      store.withdraw(call, call.id);
      return new Response(null, { status: 204 });
    }),

    "GET /v1/artifacts/:id": opened((artifact, { member }) => {
      const { title, owner, version, link, isFolder, entry, files, records } = artifact;
      const all = records.overview(owner).flatMap((collection) => collection.records);
      // Members are compared as objects, not by id. With five records, two of them by the owner,
      // `others` is 3. The number goes out only when the owner is the one who asks.
      const others = all.filter(({ createdBy }) => createdBy !== owner).length;
      return Response.json({
        title,
        owner: { name: owner.name, left: false },
        version,
        link,
        fileCount: files.size,
        ...(isFolder && { entry }),
        ...(member === owner && { records: { others } }),
      });
    }),

    "GET /v1/artifacts/:id/content": opened(
      ({ files, entry }) =>
        new Response(files.get(entry)?.bytes, { headers: { "content-type": "text/plain" } }),
    ),

    "GET /v1/artifacts/:id/files": opened(({ files }) =>
      Response.json({ files: [...files.keys()] }),
    ),

    "GET /v1/artifacts/:id/records": opened((artifact, { member }) => {
      // Each record's creator is cut down to a name before it goes out, so the rest of the member
      // object stays here. `count` is the length of the list that this member gets.
      const collections = artifact.records.overview(member).map(({ records, ...collection }) => ({
        ...collection,
        count: records.length,
        records: records.map((record) => ({
          ...record,
          createdBy: { name: record.createdBy.name },
        })),
      }));
      return Response.json({ collections });
    }),

    "POST /v1/artifacts/:id/records/import": opened(async (artifact, { member, request }) => {
      if (member !== artifact.owner) throw new Refusal(403, "owner_only", "It isn't yours.");
      if (!store.settings().mayKeepData) throw new Refusal(403, "data_disabled", "Data is off.");
      // `batchOf` checks the whole batch before the first record is imported, so a malformed or
      // oversized one changes nothing. After that, a refused record does not stop the others.
      const counts = (await batchOf(request)).map(([name, list]) => [
        name,
        importInto(artifact, name, list),
      ]);
      return Response.json({ collections: Object.fromEntries(counts) });
    }),
  });
}

type Imported = { key: unknown; data: unknown };

async function batchOf(request: Request) {
  const { collections } = await jsonBodyOf(request);
  // If `collections` is missing or no object, the batch is empty: nothing is imported and the
  // answer holds no collections.
  const lists = Object.entries(isJsonObject(collections) ? collections : {});
  if (!lists.every(([, list]) => Array.isArray(list) && list.every(isJsonObject))) {
    throw new Refusal(400, "invalid_request", "Each collection is a list of records.");
  }
  // 300 records in one collection and 201 in another make 501, which is refused; exactly 500 pass.
  const count = lists.flatMap(([, list]) => list).length;
  if (
    count > IMPORT_MAX_RECORDS ||
    Number(request.headers.get("content-length")) > IMPORT_MAX_BYTES
  ) {
    throw new Refusal(413, "batch_too_large", "Send at most 500 records and 1 MiB at a time.");
  }
  return lists as [string, Imported[]][];
}

/**
 * Imports one collection record by record and sums up the outcome. Of three records, one new, one
 * that exists and one refused for another reason, the result is created 1, kept 1 and refused 1,
 * with the last one's key and error code in `refusedKeys`.
 */
function importInto({ records }: Artifact, name: string, list: Imported[]) {
  const counts = { created: 0, kept: 0 };
  const refusedKeys: { key: unknown; reason: string }[] = [];
  for (const { key, data } of list) {
    try {
      // A key that is no string is imported as an empty one, while `refusedKeys` reports it as it
      // was sent. The count below goes up only if this call did not throw.
      records.import(name, typeof key === "string" ? key : "", data);
      counts.created += 1;
    } catch (error) {
      // Only a `Refusal` is an outcome of a record. Any other error ends the import, and the
      // records before it stay imported.
      if (!(error instanceof Refusal)) throw error;
      if (error.code === "exists") counts.kept += 1;
      else refusedKeys.push({ key, reason: error.code });
    }
  }
  return { ...counts, refused: refusedKeys.length, refusedKeys };
}
