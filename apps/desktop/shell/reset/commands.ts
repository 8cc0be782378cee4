/*
 * Offers a preview of what a Reset would delete, and the Reset itself. Both pass what the page
 * sent through `choicesIn`, and the module that carries out the Reset is loaded only when one is
 * asked for.
 */
import type { NukeReceipt, ResetCommands } from "@ombrelay/types/desktop/reset";
import type { Handlers } from "../bridge/handlers.ts";
import { choicesIn } from "./pending.ts";
import { buildNukeManifest } from "./plan.ts";
import type { ResetNeeds } from "./reset.ts";

export function createReset(needs: ResetNeeds) {
  // Stays set once a Reset has begun, so the first request's options hold.
  let underWay: Promise<NukeReceipt> | undefined;

  /** A second request joins the first: each Reset of its own would start one more app. */
  const resetApp = (options?: unknown) =>
    (underWay ??= import("./reset.ts").then(({ executeNukeFreshStart }) =>
      executeNukeFreshStart(needs, choicesIn(options)),
    ));

  const commands: Handlers<ResetCommands, unknown> = {
    nukeOmbrelayAndOpencodeConfigPreview: (_event, options) =>
      buildNukeManifest({ ...needs.input, ...choicesIn(options) }),
    nukeOmbrelayAndOpencodeConfigAndExit: (_event, options) => resetApp(options),
  };
  return { resetApp, commands };
}
