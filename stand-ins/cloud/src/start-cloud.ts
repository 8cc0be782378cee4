import { once } from "node:events";
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { readSaved, writeSaved } from "./artifacts/saved.ts";
import { createArtifactStore } from "./artifacts/store.ts";
import { createFaults } from "./faults.ts";
import { createListener } from "./listener.ts";
import { createMembers, MEMBERS, SHARED_ORGANIZATION } from "./members.ts";
import type { OtherModel } from "./model/other-model.ts";
import { createRequestLog } from "./request-log.ts";
import { createAccount } from "./services/account.ts";
import { createAppVersion } from "./services/app-version.ts";
import { createArtifacts } from "./services/artifacts.ts";
import { createConnections } from "./services/connections.ts";
import { createConsole } from "./services/console.ts";
import { createGithub, EXAMPLE_REPOSITORIES } from "./services/github.ts";
import { createModelApi } from "./services/model-api.ts";
import { createOrganization } from "./services/organization.ts";
import { createPage } from "./services/page.ts";
import { createPageLibrary } from "./services/page-library.ts";
import { createPlugins } from "./services/plugins.ts";
import { createRail } from "./services/rail/rail.ts";
import { createReports, type Report } from "./services/reports.ts";
import { CLIENT_ID, createSignIn } from "./services/sign-in.ts";
import { createTelemetryRelay } from "./services/telemetry.ts";
import { createUpdates } from "./services/updates.ts";
import { createUsage } from "./services/usage.ts";
import { createViewer } from "./services/viewer.ts";
import { createTokens } from "./tokens.ts";

export type CloudOptions = {
  /** 0, as when it is missing, takes any free port. */
  port?: number;
  /** A comma list, see `faults.ts`. */
  faults?: string;
  otherModel?: OtherModel | undefined;
  /** Between the pieces of a streamed response, to look like a real model; none when missing. */
  pauseMs?: number;
  /** How long an access token from a sign-in lives; an hour when missing. */
  tokenSeconds?: number | undefined;
  /** A folder of OWNER/REPO folders that stand in for GitHub; one example when missing. */
  repositories?: string;
  /** A folder that is served as the update feed; an empty feed when missing. */
  updates?: string | undefined;
  /** Where sign-ins are kept, so that they outlive this cloud. */
  signInsFile?: string;
  /** Where published pages are put when this cloud stops, and found by the next one. */
  artifactsFile?: string;
  /** Sends the browser back to this port in place of the registered one. */
  callbackPort?: number | undefined;
};

export type Cloud = Awaited<ReturnType<typeof startCloud>>;

export async function startCloud(options: CloudOptions = {}) {
  const { port = 0, otherModel, pauseMs = 0, tokenSeconds = 3600, callbackPort } = options;
  const faults = createFaults(options.faults);
  const log = createRequestLog();
  const tokens = createTokens(options.signInsFile);
  const members = createMembers(tokens);
  const reports: Report[] = [];
  const lastingTokenOf = (sub: string) =>
    tokens.issue("access", { id: "lasting", sub }, Number.POSITIVE_INFINITY);

  const server = createServer();
  // On a busy machine a next request may come late, just as its connection would be closed.
  server.keepAliveTimeout = 0;
  const saved = readSaved(options.artifactsFile);
  const listen = (on: number) => once(server.listen(on, "127.0.0.1"), "listening");
  await (saved && !port ? listen(saved.port).catch(() => listen(0)) : listen(port));
  const address = server.address() as AddressInfo;
  const origin = `http://127.0.0.1:${address.port}`;
  const rail = createRail({ origin, members, tokenSeconds });
  const artifacts = createArtifactStore({ origin, faults, saved: saved?.artifacts });
  const webConsole = createConsole({ origin, members, faults, lastingTokenOf });
  const telemetry = createTelemetryRelay(members);
  const usage = createUsage(members);
  const services = [
    createSignIn({ origin, members, tokens, tokenSeconds, callbackPort }),
    createAccount(members),
    createReports(members, reports),
    createAppVersion(members),
    createUpdates(options.updates),
    ...webConsole.services,
    // Before the viewer, whose "/a/ID/NAME" would match the SDK's addresses too.
    createPageLibrary(),
    ...createViewer({ origin, store: artifacts, sessionOf: webConsole.sessionOf }),
    ...createConnections({ origin, members }),
    ...rail.services,
    createOrganization(members, faults),
    telemetry.service,
    usage.service,
    createPlugins(members),
    createGithub(options.repositories ?? EXAMPLE_REPOSITORIES),
    createArtifacts({ members, store: artifacts }),
    createModelApi({ members, otherModel, pauseMs }),
  ];
  server.on(
    "request",
    createListener({
      origin,
      services,
      page: createPage({
        faults,
        log,
        members,
        reports,
        artifacts,
        telemetry: telemetry.state,
        usage: usage.state,
      }),
      faults,
      log,
    }),
  );

  return {
    /** Shows what came in; a POST changes the faults. */
    page: `${origin}/`,
    /** The base of the model API, as `BRIVANE_UPSTREAM_BASE` has it. */
    modelApi: `${origin}/v1`,
    /** The issuer. */
    signIn: `${origin}/`,
    clientId: CLIENT_ID,
    /** The base of the platform API. */
    platform: `${origin}/api/vantor`,
    updateFeed: `${origin}/installers`,
    github: { api: `${origin}/github/api`, raw: `${origin}/github/raw` },
    organizationId: SHARED_ORGANIZATION.id,
    /** Good for as long as the cloud runs. */
    accessToken: lastingTokenOf(MEMBERS[0].sub),
    /** Such a token of "member-1" or "member-2". */
    lastingTokenOf,
    /** Says whom the next sign-in is for. */
    switchMember: members.switchMember,
    /** The latest requests that came in. */
    requests: log.requests,
    /** The bug reports that came in. */
    reports,
    /** What the relay and the usage API received. */
    telemetry: telemetry.state,
    usage: usage.state,
    rail: rail.state,
    /** What was published, with its records. */
    artifacts,
    changeFaults: faults.change,
    callsMetByFaults: faults.callsMet,
    async stop() {
      const closed = once(server, "close");
      server.close();
      server.closeAllConnections();
      await closed;
      if (!options.artifactsFile) return;
      writeSaved(options.artifactsFile, { port: address.port, artifacts: artifacts.toSaved() });
    },
  };
}
