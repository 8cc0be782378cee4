/** The published artifacts, for the platform API and for the console's viewer. */
import { randomUUID } from "node:crypto";
import type { Faults } from "../faults.ts";
import { MEMBERS, type Member, type Organization } from "../members.ts";
import { Refusal } from "../service.ts";
import { dataRulesOf } from "./data-rules.ts";
import { type Collection, createRecords, type Records } from "./records.ts";
import { sizeOf, type Upload } from "./upload.ts";

const MIB = 1024 * 1024;

export type Caller = { member: Member; organization: Organization };

/** The newest version of an artifact. */
export type Artifact = Upload & {
  id: string;
  link: string;
  owner: Member;
  organizationId: string;
  version: number;
  /** Who may open it. A moved page is its owner's alone until they share it. */
  access: "owner" | "organization";
  records: Records;
};

export type ArtifactStore = ReturnType<typeof createArtifactStore>;

/** A store's content as plain data. */
export type SavedArtifacts = {
  /**
   * Records are saved as their bare collections, because the object around them consists of
   * functions, which can't be serialized.
   */
  live: (Omit<Artifact, "records"> & { records: Map<string, Collection> })[];
  withdrawn: Set<string>;
};

type Needs = { origin: string; faults: Faults; saved?: SavedArtifacts | undefined };

/**
 * Keeps the newest version of each artifact by id, and the ids of withdrawn ones. Publishing again
 * replaces the entry but carries over its id, access and records.
 */
export function createArtifactStore({ origin, faults, saved }: Needs) {
  // Without saved content both of these start empty.
  const artifacts = new Map(saved?.live.map((one) => [one.id, restore(one, origin)]));
  const withdrawn = new Set(saved?.withdrawn);

  /** What the organisation has set; changed through the faults. */
  function settings() {
    // Read afresh on every call, so a fault that is changed while the cloud runs applies from the
    // next request.
    const asked = faults.settings();
    return {
      isOffered: !asked["no-artifacts"],
      policy: (asked["publish-deny"] && "deny") || (asked["publish-ask"] && "ask") || "allow",
      maxFiles: asked["max-files"] ?? 2000,
      maxVersionBytes: asked["max-bytes"] ?? 25 * MIB,
      room: asked["artifact-room"] ?? 1024 * MIB,
      makesVersions: !asked["no-versions"],
      mayKeepData: !asked["data-off"],
    };
  }

  const ofOrganization = ({ id }: Organization) =>
    [...artifacts.values()].filter(({ organizationId }) => organizationId === id);

  // A key counts only together with its member and organisation. Two colleagues who publish with
  // the same key get two artifacts.
  const findByKey = ({ member, organization }: Caller, key: string) =>
    ofOrganization(organization).find(({ owner, pathKey }) => owner === member && pathKey === key);

  function find({ organization }: Caller, id: string) {
    // Must come first: a withdrawn artifact is gone from `artifacts`, so the lookup below could
    // only answer 404.
    if (withdrawn.has(id)) throw new Refusal(410, "artifact_withdrawn", "It was withdrawn.");
    const artifact = artifacts.get(id);
    // An artifact of another organisation gets the same 404 as an unknown id.
    if (artifact?.organizationId === organization.id) return artifact;
    throw new Refusal(404, "artifact_not_found", "There is no such artifact.");
  }

  // `others` must leave out the version being replaced, since its space becomes free. With room
  // for 100 bytes, replacing a page of 60 by one of 70 fits; counting both would give 130 and
  // refuse it. Reaching a limit exactly is allowed.
  function checkCaps(upload: Upload, others: Artifact[]) {
    const { maxFiles, maxVersionBytes, room } = settings();
    const size = sizeOf(upload);
    const used = others.reduce((sum, artifact) => sum + sizeOf(artifact), 0);
    const over = (code: string, details: Record<string, number>) =>
      new Refusal(413, code, "This is more than the organisation may publish.", { details });
    const count = upload.files.size;
    if (count > maxFiles) throw over("too_many_files", { limit: maxFiles, count });
    if (size > maxVersionBytes) throw over("artifact_too_large", { limit: maxVersionBytes, size });
    if (used + size > room) throw over("org_artifact_storage_full", { limit: room, used, size });
  }

  return {
    settings,
    findByKey,

    toSaved: (): SavedArtifacts => ({
      live: [...artifacts.values()].map((one) => ({ ...one, records: one.records.collections })),
      withdrawn,
    }),

    /** The artifact, if the caller may open it. Refuses with 403, 404 or 410 otherwise. */
    open(caller: Caller, id: string): Artifact {
      const artifact = find(caller, id);
      if (artifact.access === "organization" || artifact.owner === caller.member) return artifact;
      const details = { owner: { name: artifact.owner.name, left: false } };
      throw new Refusal(403, "artifact_forbidden", "It isn't shared with you.", { details });
    },

    /** Makes an artifact, or a new version of the caller's artifact with the same key. */
    publish(caller: Caller, upload: Upload, { isMoved }: { isMoved: boolean }) {
      // Everything that can refuse comes before `artifacts.set`, so after a refusal the earlier
      // version is still the one that opens.
      const { policy, makesVersions, mayKeepData } = settings();
      if (policy === "deny") throw new Refusal(403, "publish_denied", "Publishing is off.");
      const before = findByKey(caller, upload.pathKey);
      if (before && !makesVersions) {
        throw new Refusal(409, "artifact_exists", "It exists.", { details: { id: before.id } });
      }
      checkCaps(
        upload,
        ofOrganization(caller.organization).filter((other) => other !== before),
      );
      // A new version goes on with the same records object, which is how members' data outlives a
      // change of the page. `applyRules` then updates it in place.
      const records = before?.records ?? createRecords(caller.member);
      // Only the entry page's block counts; one in another file of a folder is not read.
      const stated = dataRulesOf(String(upload.files.get(upload.entry)?.bytes));
      const dataRules = records.applyRules(stated, { mayKeepData });
      const id = before?.id ?? randomUUID();
      // A later version keeps its link, because the id stays, and also its access, whatever
      // `isMoved` says this time.
      const artifact: Artifact = {
        ...upload,
        id,
        link: `${origin}/a/${id}`,
        owner: caller.member,
        organizationId: caller.organization.id,
        version: (before?.version ?? 0) + 1,
        access: before?.access ?? (isMoved ? "owner" : "organization"),
        records,
      };
      artifacts.set(id, artifact);
      return { artifact, dataRules };
    },

    /** Deletes the artifact with its records. Only its owner or an administrator may. */
    withdraw(caller: Caller, id: string): void {
      // Uses `find` and not `open`, so that an administrator can also withdraw a page that isn't
      // shared with them. Withdrawing twice gives 410.
      if (find(caller, id).owner !== caller.member && caller.organization.role === "member") {
        throw new Refusal(403, "withdraw_denied", "Only its owner or an administrator may.");
      }
      artifacts.delete(id);
      // The id is remembered so that old links answer 410 instead of 404.
      withdrawn.add(id);
    },
  };
}

/** Members are compared by identity, which a saved copy has lost. */
function restore(saved: SavedArtifacts["live"][number], origin: string): Artifact {
  // `sub` finds the member again. Someone who is no longer in `MEMBERS` stays as the saved copy,
  // so their name can still be shown.
  const original = (copy: Member) => MEMBERS.find(({ sub }) => sub === copy.sub) ?? copy;
  for (const { records } of saved.records.values()) {
    // Without this, members would lose the right to change their own records, and `one` would let
    // them add another.
    for (const record of records.values()) record.createdBy = original(record.createdBy);
  }
  const owner = original(saved.owner);
  // Built anew, because the origin may differ from that of the run that saved it.
  const link = `${origin}/a/${saved.id}`;
  return { ...saved, owner, link, records: createRecords(owner, saved.records) };
}
