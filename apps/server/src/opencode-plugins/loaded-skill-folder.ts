import { dirname, isAbsolute } from "node:path";
import { fieldsOf } from "@ombrelay/foundation/values/plain-object";
import { textOf } from "@ombrelay/foundation/values/texts";
import type { EngineClient } from "./engine-hooks.ts";

/** Of the first skill that has one of the names. Undefined for one of the engine's own, which lies in no folder. */
export async function loadedSkillFolder(
  client: EngineClient,
  names: readonly unknown[],
): Promise<string | undefined> {
  const { data } = await client.call("GET", "/skill");
  const skills = Array.isArray(data) ? data.map(fieldsOf) : [];
  const location = textOf(skills.find(({ name }) => names.includes(name))?.["location"]) ?? "";
  return isAbsolute(location) ? dirname(location) : undefined;
}
