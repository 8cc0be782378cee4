import { fieldsOf } from "@ombrelay/foundation/values/plain-object";
import { toolLeftOut } from "../core/engine-client/permission-rules.ts";
import type { EngineClient } from "./engine-hooks.ts";

/**
 * Returns a check of whether the engine offers a tool, so that the prompt promises no other. The
 * engine's configuration only changes at a reload, which also loads its plugins anew.
 */
export function createOfferedCheck(client: EngineClient): (tool: string) => Promise<boolean> {
  let config: unknown;
  return async (tool) => {
    config ??= (await client.call("GET", "/config")).data;
    return !!config && !toolLeftOut(fieldsOf(config)["permission"], tool);
  };
}
