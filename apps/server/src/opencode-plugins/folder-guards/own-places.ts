// Which folders a chat may use, and which belong to any project. Nothing is cached, so the very
// next call sees a folder that the member added or removed.
import { lookPatiently } from "@ombrelay/foundation/files/patient-looks";
import {
  type Environment,
  environmentValue,
} from "@ombrelay/foundation/process/environment-values";
import { ORG_SKILLS_ROOT_ENV } from "../../agent/environment/engine-variables.ts";
import { keptPlaces, projectPathOf } from "../../agent/environment/scratch-and-inbox.ts";
import { createInsideCheck } from "../../core/added-folders/inside.ts";
import {
  ProjectFoldersUnreadable,
  readEveryProjectFolders,
  readProjectFolders,
} from "../../core/added-folders/read-record.ts";
import { isNetworkPath, realPathNow, realPathOf } from "../../core/added-folders/real-place.ts";

/** A skill's scripts run from these copies, in every chat. */
const SKILL_ROOTS = [
  ORG_SKILLS_ROOT_ENV,
  "OMBRELAY_ENGINE_SKILLS_ROOT",
  "OMBRELAY_PLUGIN_SKILLS_ROOT",
];

/** Whether a real path lies in one of the places, which are read anew each time. */
export type PlacesChecker = (path: string) => Promise<boolean>;

/** The chat's own places as real paths. Only the caller knows what the member added to the chat. */
export async function ownPlaces(
  directory: string,
  env: Environment = process.env,
  addedFolders: readonly string[] = [],
  copiesFolder?: string,
): Promise<string[]> {
  const chat = realPathNow(directory, ".");
  const projectFolders = readProjectFolders(directory, env).catch((error) => {
    if (error instanceof ProjectFoldersUnreadable) return []; // the chat's other places stay its own
    throw error;
  });
  const others = [...(await projectFolders), ...addedFolders];
  const skills = SKILL_ROOTS.flatMap((name) => environmentValue(env, name) ?? []);
  const now = (place: string) => realPathNow(directory, place);
  return [
    chat,
    ...(await Promise.all(others.map((folder) => realPathOf(directory, folder)))),
    ...(copiesFolder ? [now(copiesFolder)] : []),
    ...keptPlaces(env)(projectPathOf(directory, env)),
    ...skills.map(now),
  ];
}

export function ownPlacesChecker(
  ...[directory, ...rest]: Parameters<typeof ownPlaces>
): PlacesChecker {
  return async (path) => createInsideCheck(await ownPlaces(directory, ...rest))(path);
}

/** A project on a silent drive must not hold up the calls of all others, so its path stays as it is. */
const realPathSoon = (place: string): Promise<string> =>
  isNetworkPath(place)
    ? realPathOf(place, ".")
    : lookPatiently(place, () => realPathOf(place, ".")).catch(() => place);

/** The places of every project on this computer. Throws when their record can't be read. */
export async function workspacePlaces(env: Environment = process.env): Promise<string[]> {
  const projects = [...(await readEveryProjectFolders(env))];
  const kept = keptPlaces(env);
  const places = projects.map(async ([folder, others]) => {
    const [project = folder, ...rest] = await Promise.all([folder, ...others].map(realPathSoon));
    // A folder that was moved, with a link in its place, keeps those of its earlier path.
    return [project, ...rest, ...new Set([folder, project].flatMap(kept))];
  });
  return (await Promise.all(places)).flat();
}
