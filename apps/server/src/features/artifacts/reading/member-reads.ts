// The two ways in which the model gets an artifact: its tool, and a fetch of the artifact's link.
import { nonBlank, textOf } from "@ombrelay/foundation/values/texts";
import { READ_TEXT_ROUTE } from "@ombrelay/types/artifacts";
import { framedArtifact } from "../../../core/artifacts/fence.ts";
import type { ServerConfig } from "../../../core/config/server-config.ts";
import {
  getArtifactsPort,
  onArtifactsPortChange,
} from "../../../core/desktop-slots/artifacts-port.ts";
import { ApiError } from "../../../core/http/errors.ts";
import { isInAnotherOrganisation } from "../../../core/state/published-artifacts.ts";
import { READ_WORDS } from "../cloud-answers.ts";
import { artifactError } from "../failures.ts";
import { requireAvailable } from "../offer.ts";
import { artifactIdOf, artifactIdOfLink } from "./links.ts";
import { type ArtifactText, readArtifact } from "./read-artifact.ts";
import { createReadTokens } from "./read-tokens.ts";
import { NOT_OFFERED_READ_MESSAGE } from "./refusals.ts";

const IN_ANOTHER_ORGANISATION =
  "This one is the member's own, published in another organisation. To have it read, they first choose that one in Settings → Cloud account.";

const DEAD_TOKEN_SENTENCES = {
  unknown: "This address was already used, or was never made. Fetch the artifact's link again.",
  expired: "This address ran out before it was used. Fetch the artifact's link again.",
};

/** The desktop's port is one for the process, and the tokens are for reads through it. */
const tokens = createReadTokens();
onArtifactsPortChange(tokens.clearReadTokens);

function requireReadPort() {
  const port = getArtifactsPort();
  if (port?.read) return { port, read: port.read };
  const message = "Reading an artifact is only available in the desktop app.";
  throw artifactError(503, "artifacts_unavailable", message);
}

export async function readAsMember(config: ServerConfig, linkOrId: string): Promise<ArtifactText> {
  const { port, read } = requireReadPort();
  await requireAvailable(config, port, NOT_OFFERED_READ_MESSAGE, READ_WORDS);
  try {
    return await readArtifact(read, linkOrId);
  } catch (error) {
    if (!(error instanceof ApiError) || error.code !== "artifact_not_found") throw error;
    const id = artifactIdOf(linkOrId, await read.consoleOrigin());
    if (id && (await isInAnotherOrganisation(config, id))) {
      error.message += ` ${IN_ANOTHER_ORGANISATION}`;
    }
    throw error;
  }
}

/** The path on this server that a fetch of an artifact's link is sent to. It works once. */
export async function singleUsePath(body: Record<string, unknown>) {
  const sessionID = nonBlank(body.sessionID);
  if (!sessionID) throw new ApiError(400, "invalid_session", "Name the session the fetch is for.");
  const id = artifactIdOfLink(textOf(body.url) ?? "", await requireReadPort().read.consoleOrigin());
  if (id) return `${READ_TEXT_ROUTE}?t=${tokens.mintReadToken({ id, sessionID })}`;
  const message = "That address is not a link to an artifact on this organization's Console.";
  throw new ApiError(404, "not_an_artifact_link", message);
}

/** The fenced artifact, or the sentence that says why there is none. */
export async function textForToken(config: ServerConfig, token: string): Promise<string> {
  const taken = tokens.takeReadToken(token);
  if (!taken.ok) return DEAD_TOKEN_SENTENCES[taken.reason];
  try {
    const { text, records } = await readAsMember(config, taken.id);
    return framedArtifact(text, { records });
  } catch (error) {
    if (error instanceof ApiError) return error.message;
    throw error;
  }
}
