// Takes an artifact back for good, named by its id or by the path that it was published from.
import { realpath } from "node:fs/promises";
import { basename, dirname, isAbsolute, join } from "node:path";
import { realPathOrSame } from "@ombrelay/foundation/files/look-up";
import { fieldsOf } from "@ombrelay/foundation/values/plain-object";
import { nonBlank, textOf } from "@ombrelay/foundation/values/texts";
import { type PublishTarget, pathBelow } from "../../core/artifacts/targets.ts";
import type { ServerConfig } from "../../core/config/server-config.ts";
import type { ArtifactsPort, CloudAnswer } from "../../core/desktop-slots/artifacts-port.ts";
import { ApiError } from "../../core/http/errors.ts";
import { isInsideFolder } from "../../core/real-paths/real-paths.ts";
import {
  canonicalRelativePath,
  findPublished,
  firstPath,
  isInAnotherOrganisation,
  isOwn,
  markPublishedArtifactWithdrawn,
  onlinePages,
  publishedFileKey,
  READ_RECORDS,
  warnOnFailure,
} from "../../core/state/published-artifacts.ts";
import { memberApprovals } from "./approvals.ts";
import { type Caller, requireStillWanted } from "./caller.ts";
import { askCloud, idsFound, withdrawFailedError, withdrawFailure } from "./cloud-answers.ts";
import { artifactError } from "./failures.ts";
import { requireAvailable, requirePort } from "./offer.ts";
import { artifactPathKey, folderPathKey } from "./path-keys.ts";
import { grantedRootsAround, kindAt, namedPath, targetOf } from "./places.ts";
import { withoutFiles } from "./still-online.ts";

const NOT_OFFERED =
  "Withdrawing isn't available on this organization's server right now; nothing was withdrawn.";

const IN_ANOTHER_ORGANISATION =
  "It is published in another organisation. To withdraw it there, choose that one in Settings → Cloud account first.";

/** The body's `via` is only checked, and then ignored. */
export async function withdrawArtifact(
  config: ServerConfig,
  body: Record<string, unknown>,
  caller: Caller,
) {
  const { byMember } = caller;
  if (body.via !== undefined && body.via !== "member" && body.via !== "agent") {
    throw new ApiError(400, "invalid_via", "via is member or agent.");
  }
  const named = nonBlank(body.id) ?? (await targetToWithdraw(config, textOf(body.path)));
  const port = requirePort();
  await requireAvailable(config, port, NOT_OFFERED);
  const id = typeof named === "string" ? named : await idPublishedFrom(config, port, named);
  if (!byMember) await holdAgentWithdrawToRecords(port, id);

  requireStillWanted(caller, "withdraw_failed");
  const answer = await askCloud(() => port.withdraw({ id, via: byMember ? "member" : "agent" }));
  // 410 says that it was withdrawn before, which is just as good.
  if (answer.status !== 204 && answer.status !== 410) throw await refusalOf(config, id, answer);
  await markPublishedArtifactWithdrawn(config, id);
  return { id, withdrawn: true };
}

async function refusalOf(config: ServerConfig, id: string, answer: CloudAnswer) {
  const refusal = withdrawFailure(answer);
  if (refusal.code === "artifact_not_found" && (await isInAnotherOrganisation(config, id))) {
    refusal.message += ` ${IN_ANOTHER_ORGANISATION}`;
  }
  return refusal;
}

async function targetToWithdraw(config: ServerConfig, named: string | undefined) {
  if (!named)
    throw artifactError(400, "invalid_path", "Give the id or the path of the page to withdraw.");
  if (!isAbsolute(named)) {
    throw artifactError(400, "invalid_path", "Give the absolute path of the file to withdraw.");
  }
  const path = await namedPath(named);
  return await targetOf(config, path, await kindAt(path));
}

async function idPublishedFrom(config: ServerConfig, port: ArtifactsPort, target: PublishTarget) {
  for (const place of [target, ...(await placesAbove(config, target))]) {
    for (const key of await withdrawKeys(config, place)) {
      const answer = await askCloud(() => port.findByPath(key));
      const ids = idsFound(answer);
      if (!ids) throw withdrawFailure(answer);
      if (ids[0]) return ids[0];
    }
  }
  throw artifactError(404, "artifact_not_found", await notPublished(config, target));
}

/** Where the path belonged if it was published before its folder became a project inside another. */
async function placesAbove(
  config: ServerConfig,
  { absolute, root }: PublishTarget,
): Promise<PublishTarget[]> {
  const above = await grantedRootsAround(config, root);
  return above.map((folder) => ({ absolute, root: folder, relative: pathBelow(folder, absolute) }));
}

/** Keeps the member from believing that a page is gone which others can still open. */
async function notPublished(config: ServerConfig, { root: namedRoot, relative }: PublishTarget) {
  const root = await realPathOrSame(namedRoot);
  const asked = relative.normalize("NFC");
  const name = relative || ".";
  const message = `${name} is not published, so there is nothing to withdraw.`;
  const online = (await onlinePages(config)).filter(({ workspace }) => workspace === root);
  const own = online.filter(isOwn);
  const page = online.find((one) => one.relativePath === asked && !own.includes(one));
  if (page?.isOthers) {
    return `${message} Another member who uses this computer has published it at ${page.link}. Only they, or an administrator, can withdraw it.`;
  }
  if (page) return `${message} ${IN_ANOTHER_ORGANISATION}`;

  const renamed = own.filter((one) => firstPath(one) !== one.relativePath);
  const fromHere = renamed.filter((one) => firstPath(one) === asked);
  const likely = fromHere.length > 0 ? fromHere : [...renamed, ...(await withoutFiles(own))];
  const paths = new Set(likely.map(({ relativePath }) => relativePath));
  paths.delete(asked);
  if (paths.size === 0) return message;
  return `${name} is not published under that path. If it was renamed, its page is still online, and is withdrawn by the path that the app knows it by: ${[...paths].slice(0, 5).join(", ")}.`;
}

/** Every key that the path may have been published under, the likeliest first. It needn't exist. */
async function withdrawKeys(
  config: ServerConfig,
  { absolute, root: namedRoot, relative: named }: PublishTarget,
) {
  const root = await realPathOrSame(namedRoot);
  const real = await realpath(absolute).catch(async () =>
    join(await realPathOrSame(dirname(absolute)), basename(absolute)),
  );
  if (!isInsideFolder(root, real)) return keysOf(root, [named]);
  const relativePath = canonicalRelativePath(root, real);
  const found = await warnOnFailure(READ_RECORDS, async () =>
    findPublished(config, await publishedFileKey(config, { workspace: root, relativePath }), real),
  );
  // The canonical path itself may be the key of a page that was renamed since.
  const others = [pathBelow(root, real), named].filter((path) => path !== relativePath);
  return keysOf(root, [found?.place.keyPath ?? relativePath, ...others]);
}

const keysOf = (root: string, paths: string[]) =>
  new Set([
    ...paths.map((relative) => artifactPathKey({ root, relative })),
    ...paths.map((relative) => folderPathKey({ root, relative })),
  ]);

/** Withdrawing deletes what other people saved in the page, so the member must have approved it. */
async function holdAgentWithdrawToRecords(port: ArtifactsPort, id: string) {
  const answer = await port.read?.get(id).catch(() => undefined);
  if (!answer || answer.status >= 500) throw withdrawFailedError();
  // Being turned away for now says as little about the records as an outage does.
  if (answer.status === 429) throw withdrawFailure(answer);
  // It isn't the member's or doesn't exist: the cloud's response to the withdraw will say so.
  if (answer.status >= 400) return;
  // Only the owner is given a count. An administrator withdrawing a colleague's page has none.
  if (fieldsOf(fieldsOf(answer.json).records).others === 0) return;
  if (memberApprovals.consumeApproval("withdraw", id)) return;
  const message =
    "Nothing was withdrawn: this page may hold records other people saved, and withdrawing deletes them. The member is asked first; ask again once they have said yes.";
  // An id alone wouldn't tell the member which page they are asked about.
  const title = textOf(fieldsOf(answer.json).title);
  throw new ApiError(403, "withdraw_needs_approval", message, { id, title });
}
