// Whether the organisation's cloud has artifacts, within which limits, and whether the agent may
// publish there.
import { fieldsOf } from "@ombrelay/foundation/values/plain-object";
import { DEFAULT_FOLDER_LIMITS, type FolderLimits } from "../../core/artifacts/folder-rules.ts";
import type { ServerConfig } from "../../core/config/server-config.ts";
import {
  type ArtifactsPort,
  type CloudAnswer,
  getArtifactsPort,
} from "../../core/desktop-slots/artifacts-port.ts";
import {
  readRuntimePublishPermission,
  readStoredArtifactsAvailable,
  updateStoredArtifactsOffer,
} from "../../core/state/app-rows.ts";
import {
  isPublishPermission,
  PUBLISH_PERMISSIONS,
  type PublishPermission,
} from "../../core/state/engine-record.ts";
import { memberApprovals } from "./approvals.ts";
import { askCloud, notRespondingError, PUBLISH_WORDS } from "./cloud-answers.ts";
import { artifactError } from "./failures.ts";

export function requirePort(): ArtifactsPort {
  const port = getArtifactsPort();
  if (port) return port;
  throw artifactError(
    503,
    "artifacts_unavailable",
    "Publishing is only available in the desktop app.",
  );
}

export type AskOutcome =
  { kind: "offered"; publish: PublishPermission } | { kind: "not-offered" } | { kind: "no-answer" };

function outcomeOf({ status, json }: CloudAnswer): AskOutcome {
  const { available, publish } = fieldsOf(json);
  if (status === 200 && available === true) {
    // A cloud from before the policy states none. An unknown word is a newer, stricter policy.
    const stated = publish ?? "allow";
    return { kind: "offered", publish: isPublishPermission(stated) ? stated : "deny" };
  }
  const saysNoArtifacts = status === 404 || (status >= 200 && status < 300);
  return { kind: saysNoArtifacts ? "not-offered" : "no-answer" };
}

/** Never throws: being signed out or offline says nothing about what the cloud offers. */
export const askForArtifacts = (port: ArtifactsPort): Promise<AskOutcome> =>
  port.capabilities().then(outcomeOf, () => ({ kind: "no-answer" }));

/** The first check of every publish, withdraw and read. Throws unless the cloud has artifacts. */
export async function requireAvailable(
  config: ServerConfig,
  port: ArtifactsPort,
  notOfferedSentence: string,
  words = PUBLISH_WORDS,
): Promise<void> {
  if (await readStoredArtifactsAvailable(config)) return;
  const { kind } = outcomeOf(await askCloud(() => port.capabilities(), words));
  if (kind === "no-answer") throw notRespondingError();
  if (kind === "not-offered") throw artifactError(503, "artifacts_not_offered", notOfferedSentence);
  // "not-offered" stays until the next refresh, which also has the window reload the engine.
  await updateStoredArtifactsOffer(config, (before) => (before === "unknown" ? "offered" : before));
}

/** The stricter of the stored and the stated policy: a new limit holds at once, an outage lifts none. */
async function currentPublishPolicy(config: ServerConfig, port: ArtifactsPort) {
  const stored = await readRuntimePublishPermission(config);
  const outcome = await askForArtifacts(port);
  const stated = outcome.kind === "offered" ? outcome.publish : stored;
  return PUBLISH_PERMISSIONS.findLast((policy) => policy === stored || policy === stated);
}

/**
 * For every publish that isn't the member's own. The engine applies the policy to its tool, but the
 * agent's shell holds the same token and could call the route directly. Returns whether the member must
 * have approved the publish.
 */
export async function holdAgentToPolicy(
  config: ServerConfig,
  port: ArtifactsPort,
): Promise<boolean> {
  const policy = await currentPublishPolicy(config, port);
  if (policy === "deny") {
    const message = "Your organization does not allow publishing pages. Nothing was published.";
    throw artifactError(403, "publish_denied_by_policy", message);
  }
  return policy === "ask";
}

/**
 * Both states are as `contentState` returns them: that of what was read for the upload, and the one for
 * which the member was asked, if the tool says it.
 */
export function requireApproval(path: string, state: string, asked = state): void {
  if (asked !== state) {
    const message =
      "Nothing was published: the content has changed since the member was asked about it. Publish it again, and they are asked about what it is now.";
    throw artifactError(409, "file_changed", message);
  }
  if (!memberApprovals.consumeApproval("publish", path, state)) {
    const message =
      "Nothing was published: the member's approval for this page has not been recorded. The member is asked when the publish tool is used; try again.";
    throw artifactError(403, "publish_not_approved", message);
  }
}

/** The cloud's caps for one version, and the defaults where it states none. */
export async function versionLimits(port: ArtifactsPort): Promise<FolderLimits> {
  const answer = await port.capabilities().catch(() => undefined);
  const { maxFiles, maxVersionBytes } = fieldsOf(fieldsOf(answer?.json).limits);
  return {
    maxFiles: isCap(maxFiles) ? maxFiles : DEFAULT_FOLDER_LIMITS.maxFiles,
    maxBytes: isCap(maxVersionBytes) ? maxVersionBytes : DEFAULT_FOLDER_LIMITS.maxBytes,
  };
}

const isCap = (value: unknown): value is number => Number.isInteger(value) && Number(value) > 0;
