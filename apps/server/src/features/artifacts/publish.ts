// The one way in which a page on this computer becomes an artifact in the organisation's cloud.
import { isAbsolute } from "node:path";
import { digestOf } from "@ombrelay/foundation/values/secrets";
import { nonBlank, textOf } from "@ombrelay/foundation/values/texts";
import { type PublishResult, TITLE_MAX_CHARS } from "@ombrelay/types/artifacts";
import { readBrivaneOrganization } from "../../agent/models/facts-cache.ts";
import { titleTooLong } from "../../core/artifacts/title.ts";
import type { ServerConfig } from "../../core/config/server-config.ts";
import type { Caller } from "./caller.ts";
import { PUBLISHING_NOT_OFFERED } from "./cloud-answers.ts";
import { artifactError } from "./failures.ts";
import { holdAgentToPolicy, requireApproval, requireAvailable, requirePort } from "./offer.ts";
import { kindAt, namedPath } from "./places.ts";
import { publishFolder } from "./publish-folder.ts";
import { publishPage } from "./publish-page.ts";

/**
 * Checks the request, then whether publishing is offered, and only then looks at the path. The
 * folder or page publisher does the rest with the `Publication` built here.
 */
export async function publishArtifact(
  config: ServerConfig,
  body: Record<string, unknown>,
  caller: Caller,
): Promise<PublishResult> {
  const named = textOf(body.path) ?? "";
  if (!isAbsolute(named)) {
    throw artifactError(400, "invalid_path", "Give the absolute path of the file to publish.");
  }
  const title = nonBlank(body.title) ?? "";
  const tooLong = titleTooLong(title);
  if (tooLong) {
    throw artifactError(400, "title_too_long", tooLong, {
      limit: TITLE_MAX_CHARS,
      length: title.length,
    });
  }

  // An organisation that can't be told becomes an empty string, and the publish goes on.
  const organisation = (await readBrivaneOrganization(config)) ?? "";
  // Nothing of the file is looked at before the organisation has allowed the publish.
  const port = requirePort();
  await requireAvailable(config, port, PUBLISHING_NOT_OFFERED);
  const path = await namedPath(named);
  // A publish by the member skips the policy check altogether. For the agent, the check may throw,
  // or its result says whether an approval is needed.
  const needsApproval = !caller.byMember && (await holdAgentToPolicy(config, port));

  // The window knows it, and shouldn't wait for it.
  const nameRead = caller.byMember
    ? undefined
    : port.organisationName?.(organisation).catch(() => undefined);
  // Any kind other than "folder" goes to `publishPage`. The name lookup above is already running
  // meanwhile; its `catch` is attached at once, so a failed lookup can neither fail the publish
  // nor be left as an unhandled rejection.
  const publish = (await kindAt(path)) === "folder" ? publishFolder : publishPage;
  const result = await publish({
    config,
    port,
    organisation,
    path,
    // The publisher calls this once it has read the content, because the digest can't be known
    // earlier. It throws if the approval in `body.state` doesn't hold for this path and digest.
    requireApproved(content) {
      if (needsApproval) requireApproval(path, digestOf(content), textOf(body.state));
    },
    title,
    sessionId: nonBlank(body.sessionId) ?? "",
    turnId: nonBlank(body.turnId) ?? "",
    caller,
    move: caller.byMember && body.move === true,
  });
  const name = await nameRead;
  // Without a name the result simply lacks `organisation`; the publish has succeeded either way.
  return name ? { ...result, organisation: name } : result;
}
