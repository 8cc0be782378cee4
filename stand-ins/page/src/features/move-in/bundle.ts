// The steps of moving pages and skills in from another assistant's bundle.
import { TITLE_MAX_CHARS } from "@ombrelay/types/artifacts";
import type { MoveSkillCheck } from "@ombrelay/types/desktop/move-skills";
import { MOVE_BUNDLE_MAX_BYTES } from "@ombrelay/types/limits";
import type {
  MoveImportResult,
  MovePagePreview,
  MovePlacement,
  MovePreview,
} from "@ombrelay/types/move-bundle";
import type { App } from "../../app/app.ts";
import { toFailure } from "../../clients/failure.ts";
import { publish } from "../publishing/artifact-actions.tsx";

/**
 * The type follows what `openBundle` returns, so a field added there reaches the moving steps too.
 */
export type Bundle = Awaited<ReturnType<typeof openBundle>>;

/**
 * The size is checked before the file is read into memory. The encoded zip stays in the result
 * because each later step sends it again, and `workspaceId` stays so that pages go to the project
 * chosen at opening, even if the member has since changed to another.
 */
export async function openBundle({ server, bridge }: App, file: File, workspaceId: string) {
  if (file.size > MOVE_BUNDLE_MAX_BYTES) throw new Error("A bundle can be at most 40 MiB.");
  const zipBase64 = await base64Of(file);
  const preview = await server.ask<MovePreview>("POST /app/move/preview", {
    zipBase64,
    workspaceId,
  });
  const { skills, unreadable } = await bridge.invokeDesktop("checkMoveSkills", zipBase64);
  return {
    zipBase64,
    workspaceId,
    pages: preview.pages,
    skipped: preview.skipped,
    skills,
    unreadable,
  };
}

const base64Of = (file: File) =>
  new Promise<string>((resolve, reject) => {
    const reader = new FileReader();
    // A data URL such as "data:application/zip;base64,QUJD" gives "QUJD". If the marker is
    // missing, the result is "".
    reader.onload = () => resolve(String(reader.result).split("base64,")[1] ?? "");
    reader.onerror = () => reject(reader.error);
    reader.readAsDataURL(file);
  });

/** Places the page, publishes it and brings its records. Returns its artifact's id and what to tell. */
export async function movePage(
  app: App,
  { zipBase64, workspaceId }: Bundle,
  page: MovePagePreview,
) {
  const { sourceId, title } = page;
  const chosen = { zipBase64, workspaceId, sourceIds: [sourceId] };
  // One page is asked for, so at most the first entry matters. An empty list stops the move before
  // anything is published.
  const [placed] = (await app.server.ask<MovePlacement>("POST /app/move/place", chosen)).placed;
  if (!placed) throw new Error("Its files couldn't be written into the project.");
  // Cutting the title by length can split a character made of two code units, such as an emoji.
  // The pattern removes the half that would be left at the end.
  const { id, version } = await publish(app, {
    path: placed.path,
    title: title.slice(0, TITLE_MAX_CHARS).replace(/\p{Surrogate}$/u, ""),
    move: true,
  });
  const published = `Published as version ${version}.`;
  if (page.recordCount === 0) return { artifactId: id, text: published };

  // The page is published whatever becomes of its records, and the member must be told so.
  const records = await app.server
    .ask<MoveImportResult>("POST /app/move/import", { zipBase64, sourceId, artifactId: id })
    .then(recordWords, (error) => `Not all its records were moved. ${toFailure(error).message}`);
  return { artifactId: id, text: `${published} ${records}` };
}

/**
 * With 5 created, 2 kept, 1 refused and 3 unsent, this gives "Records: 5 new, 2 there already, 4
 * not moved." The advice to move it again depends on `complete`, not on that count.
 */
function recordWords({ created, kept, refused, unmapped, unsent, complete }: MoveImportResult) {
  const stayed = refused + unmapped + unsent;
  const counts = `Records: ${created} new, ${kept} there already${stayed > 0 ? `, ${stayed} not moved` : ""}.`;
  return complete ? counts : `${counts} Move it again to bring the rest.`;
}

const SKILL_REFUSALS = new Map([
  ["link", "One of its files is a link."],
  ["second_skill_md", "It has more than one SKILL.md."],
  ["plain_opening", "Its SKILL.md doesn't begin with a plain line of three dashes."],
  ["no_name", "Its SKILL.md gives it no name."],
  ["folder_name", "Its name is not one that a skill can have."],
  ["no_skill_md", "It has no SKILL.md."],
  [
    "same_name",
    "It shares its name with another skill of the bundle, or two of its files share one.",
  ],
  ["exists", "You have a skill of that name."],
  ["changed", "The bundle has changed. Choose it again."],
]);

/**
 * A missing code and one without an entry both get the general sentence.
 */
export const skillRefusalWords = (code = "") =>
  SKILL_REFUSALS.get(code) ?? "It can't be brought in.";

export async function moveSkill(
  { bridge, engineReloads, notices }: App,
  bundle: Bundle,
  skill: MoveSkillCheck,
) {
  // The fingerprint is the one from the check at opening, and replacing is allowed only if that
  // check said the skill replaces one.
  const chosen = {
    name: skill.name,
    fingerprint: skill.fingerprint,
    replace: skill.status === "replaces",
  };
  const [brought] = await bridge.invokeDesktop("bringInMoveSkills", bundle.zipBase64, [chosen]);
  if (!brought?.ok) throw new Error(skillRefusalWords(brought?.reason));
  // This isn't awaited: the skill is already in place, so a failed reload is told as a notice and
  // doesn't make the move look failed.
  engineReloads.request().catch(notices.fail);
  return { text: brought.replaced ? "Replaced your skill." : "Added to your skills." };
}
