// What the beta edition's copy left out for a reason that the member should know.
import type { ChatsState } from "@ombrelay/foundation/move/chats-state";
import { CAUSES, type Cause, type LeftOut } from "@ombrelay/types/desktop/move";
import type { ReportEntry, StepEntry } from "./records.ts";

const WHAT_OF_STEP: Record<string, LeftOut["what"]> = {
  "server-records": "settings",
  environment: "settings",
  "telemetry-choice": "settings",
  skills: "skills",
  chats: "chats",
};

export const isCause = (value: unknown): value is Cause => CAUSES.some((cause) => cause === value);

type Records = {
  steps: Record<string, StepEntry>;
  report: Record<string, ReportEntry>;
  chats: Pick<ChatsState, "snapshots">;
};

/** One item for each kind of thing, with the first specific reason that was found for it. */
export function copyLeftOut({ steps, report, chats }: Records): LeftOut[] {
  const reasons = new Map<LeftOut["what"], LeftOut["why"]>();
  const add = (what: LeftOut["what"], why: LeftOut["why"]) => {
    if ((reasons.get(what) ?? "other") === "other") reasons.set(what, why);
  };

  for (const [id, { status, cause }] of Object.entries(steps)) {
    if (id === "chat-records") continue;
    const what = WHAT_OF_STEP[id] ?? "other";
    if (status === "skipped" || status === "failed") add(what, isCause(cause) ? cause : "other");
    // The chats are "partly done" when their undo history is, which is told apart below.
    if (status === "partly done" && id !== "chats") add(what, "other");
    for (const item of report[id]?.skipped ?? []) if (isCause(item.cause)) add(what, item.cause);
  }

  if (!reasons.has("chats") && Object.values(chats.snapshots).some((state) => state !== "done")) {
    const skipped = report.chats?.skipped ?? [];
    const wasFull = skipped.some(({ reason }) => reason.includes("not enough free disk space"));
    add("undo", wasFull ? "space" : "other");
  }
  return [...reasons].map(([what, why]) => ({ what, why }));
}
