// Lets the agent offer a bug report or a feature request. The tool sends nothing: it keeps the
// member's answer with the call, and on a Yes the window opens its report dialog from there.
import { messageOf } from "@ombrelay/foundation/values/errors";
import { ENGINE_REFUSAL_PREFIXES } from "@ombrelay/types/artifact-failures";
import { OFFER_REPORT_PERMISSION } from "@ombrelay/types/run-permissions";
import * as z from "zod";
import type { EnginePlugin, ToolContext } from "./engine-hooks.ts";

const offer = z.object({
  kind: z
    .enum(["bug", "feature"])
    .describe('"bug" for a fault in this app, "feature" for something it cannot do yet.'),
  summary: z.string().trim().min(1).max(200).describe("One line, in the member's language."),
});

export const offerReport: EnginePlugin = async () => ({
  tools: {
    offer_report: {
      description:
        "Offer to send this app's maker a bug report or a feature request. Use it when the app " +
        "itself fails or lacks something the member needs, not for faults in their own files. The " +
        "member is asked Yes or No, and on Yes writes and sends the report in a dialog. Offer once.",
      args: offer,
      execute: (args, context) => askMember(offer.parse(args), context),
    },
  },
});

async function askMember({ kind, summary }: z.infer<typeof offer>, context: ToolContext) {
  const metadata = { kind, summary };
  context.metadata(metadata);
  try {
    // Nothing in `always`: a Yes holds for this offer alone.
    await context.ask({
      permission: OFFER_REPORT_PERMISSION,
      patterns: [kind],
      always: [],
      metadata,
    });
  } catch (error) {
    if (!messageOf(error).startsWith(ENGINE_REFUSAL_PREFIXES.rejected)) throw error;
    context.metadata({ ...metadata, answer: "no" });
    return "The member answered No. Do not offer this report again.";
  }
  context.metadata({ ...metadata, answer: "yes" });
  return "The member answered Yes. The report dialog is open, and they send the report from there.";
}
