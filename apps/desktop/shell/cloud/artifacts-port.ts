import type { EmbeddedServerOptions } from "ombrelay-server";
import type { Account } from "./account.ts";
import { consoleOriginOf } from "./addresses.ts";

type Needs = Pick<Account, "session" | "vantor"> & { memberKey: string; consoleUrl(): string };

/** The local server's way to the cloud's artifacts, as the member. */
export const createArtifactsPort = ({ session, vantor, memberKey, consoleUrl }: Needs) =>
  ({
    memberKey,
    memberId: async () => (await session.getState()).user?.sub ?? null,
    capabilities: vantor.getArtifactCapabilities,
    desktopConfig: vantor.getDesktopConfig,
    publish: vantor.publishArtifact,
    importRecords: vantor.importArtifactRecords,
    withdraw: ({ id, via }) => vantor.withdrawArtifact(id, via),
    findByPath: vantor.findArtifactByPath,
    read: {
      consoleOrigin: () => consoleOriginOf(consoleUrl()),
      get: vantor.readArtifact,
      content: vantor.readArtifactContent,
      files: vantor.listArtifactFiles,
      records: vantor.readArtifactRecords,
    },
  }) satisfies EmbeddedServerOptions["artifacts"];
