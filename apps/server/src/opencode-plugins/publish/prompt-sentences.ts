/*
 * Builds the prompt's sentence about publishing anew at each call, or an empty text when the tool
 * isn't offered or no console origin is set.
 */
import { environmentValue } from "@ombrelay/foundation/process/environment-values";
import { PUBLISH_PERMISSION } from "@ombrelay/types/artifacts";
import { PROMPT_SECTIONS } from "../../agent/prompts/section-texts.ts";
import { createOfferedCheck } from "../offered-tools.ts";
import type { PresentContext } from "../present/feature.ts";

/** Returns a function that gives what the prompt says about publishing. */
export function createPublishSentences({ client, env }: PresentContext): () => Promise<string> {
  const isOffered = createOfferedCheck(client);
  return async () => {
    const origin = environmentValue(env, "OMBRELAY_CONSOLE_ORIGIN");
    if (!(await isOffered(PUBLISH_PERMISSION)) || !origin) return "";
    // As a function's result, the origin is inserted literally, even if it contains "$&".
    return ` ${PROMPT_SECTIONS["artifacts-publish"].replace("{{console}}", () => origin)}`;
  };
}
