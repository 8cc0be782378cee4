/*
 * Adapts the signed-in account to the artifact interface that the embedded local server takes as
 * an option. Reads go straight to the cloud client. Publishing and withdrawing also report the
 * artifact's id once the cloud has accepted, before the answer is returned, so a listener that
 * throws makes the call reject.
 */
import { fieldsOf } from "@ombrelay/foundation/values/plain-object";
import type { EmbeddedServerOptions } from "ombrelay-server";
import type { Account } from "./account.ts";
import { consoleOriginOf } from "./addresses.ts";

type Needs = Pick<Account, "session" | "api" | "vantor"> & {
  memberKey: string;
  consoleUrl(): string;
  /** Called with the artifact's id once it has a new version, or is withdrawn. */
  onArtifactChanged(id: string): void;
};

/** The local server's way to the cloud's artifacts, as the member. */
export const createArtifactsPort = ({ session, api, vantor, onArtifactChanged, ...needs }: Needs) =>
  ({
    memberKey: needs.memberKey,
    // Asked of the session at each call, unlike `memberKey`, which is fixed when the port is made.
    // Null when the session has no user.
    memberId: async () => (await session.getState()).user?.sub ?? null,
    async organisationName(id) {
      const { orgs } = await api.memberships();
      return orgs.find((organisation) => organisation.id === id)?.name;
    },
    capabilities: vantor.getArtifactCapabilities,
    desktopConfig: vantor.getDesktopConfig,
    async publish(...upload) {
      const answer = await vantor.publishArtifact(...upload);
      const { id } = fieldsOf(answer.json);
      // The id of a published artifact is known only from the answer, so an accepted upload whose
      // answer has no text id is returned without a report.
      if (answer.status < 300 && typeof id === "string") onArtifactChanged(id);
      return answer;
    },
    importRecords: vantor.importArtifactRecords,
    async withdraw({ id, via }) {
      const answer = await vantor.withdrawArtifact(id, via);
      if (answer.status < 300) onArtifactChanged(id);
      return answer;
    },
    findByPath: vantor.findArtifactByPath,
    read: {
      // Worked out at each call, so a changed console address takes effect; null when the address
      // is not http or https.
      consoleOrigin: () => consoleOriginOf(needs.consoleUrl()),
      get: vantor.readArtifact,
      content: vantor.readArtifactContent,
      files: vantor.listArtifactFiles,
      records: vantor.readArtifactRecords,
    },
  }) satisfies EmbeddedServerOptions["artifacts"];
