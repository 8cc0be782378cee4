// The steps of moving pages and skills in from another assistant's bundle.
import type { MoveSkillCheck } from "@ombrelay/types/desktop/move-skills";
import {
  MOVE_BUNDLE_MAX_BYTES,
  type MoveImportResult,
  type MovePagePreview,
  type MovePlacement,
  type MovePreview,
} from "@ombrelay/types/move-bundle";
import type { App } from "../../app/app.ts";
import { publish } from "../publishing/artifact-actions.tsx";

export type Bundle = Awaited<ReturnType<typeof openBundle>>;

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
  const [placed] = (await app.server.ask<MovePlacement>("POST /app/move/place", chosen)).placed;
  if (!placed) throw new Error("Its files couldn't be written into the project.");
  // The cloud takes at most 200 characters.
  const { id, version } = await publish(app, {
    path: placed.path,
    title: title.slice(0, 200),
    move: true,
  });
  if (page.recordCount === 0) return { artifactId: id, text: `Published as version ${version}.` };

  const records = { zipBase64, sourceId, artifactId: id };
  const result = await app.server.ask<MoveImportResult>("POST /app/move/import", records);
  const stayed = result.refused + result.unmapped + result.unsent;
  const sentences = [
    `Published as version ${version}.`,
    `Records: ${result.created} new, ${result.kept} there already${stayed > 0 ? `, ${stayed} not moved` : ""}.`,
    ...(result.complete ? [] : ["Move it again to bring the rest."]),
  ];
  return { artifactId: id, text: sentences.join(" ") };
}

export async function moveSkill(
  { bridge, engineReloads, notices }: App,
  bundle: Bundle,
  skill: MoveSkillCheck,
) {
  const chosen = {
    name: skill.name,
    fingerprint: skill.fingerprint,
    replace: skill.status === "replaces",
  };
  const [brought] = await bridge.invokeDesktop("bringInMoveSkills", bundle.zipBase64, [chosen]);
  if (!brought?.ok) throw new Error(`It wasn't brought in (${brought?.reason}).`);
  engineReloads.request().catch(notices.fail);
  return { text: brought.replaced ? "Replaced your skill." : "Added to your skills." };
}
