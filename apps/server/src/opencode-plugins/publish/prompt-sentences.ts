import { environmentValue } from "@ombrelay/foundation/process/environment-values";
import { fieldsOf } from "@ombrelay/foundation/values/plain-object";
import { PUBLISH_PERMISSION } from "@ombrelay/types/artifacts";
import { PROMPT_SECTIONS } from "../../agent/prompts/section-texts.ts";
import { toolLeftOut } from "../present/engine-permission.ts";
import type { PresentContext } from "../present/feature.ts";

/**
 * Returns a function that gives what the prompt says about publishing: nothing while the engine doesn't
 * offer the tool. The engine's configuration only changes at a reload, which also loads its plugins anew.
 */
export function createPublishSentences({ client, env }: PresentContext): () => Promise<string> {
  let config: unknown;
  return async () => {
    config ??= (await client.call("GET", "/config")).data;
    const origin = environmentValue(env, "OMBRELAY_CONSOLE_ORIGIN");
    if (!config || !origin || toolLeftOut(fieldsOf(config)["permission"], PUBLISH_PERMISSION))
      return "";
    return ` ${PROMPT_SECTIONS["artifacts-publish"].replace("{{console}}", () => origin)}`;
  };
}
