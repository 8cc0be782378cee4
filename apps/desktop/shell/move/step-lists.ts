// The steps in their order. Each is loaded when it runs, so a start after the move loads none.
import type { MoveStep } from "./step.ts";

type Load = () => Promise<MoveStep["run"]>;

const step = (id: string, load: Load, rules?: Pick<MoveStep, "afterAll" | "once">): MoveStep => ({
  id,
  ...rules,
  run: async (context) => (await load())(context),
});

const records = () => import("./steps/server-records.ts");
const chats = () => import("./steps/chats/chats.ts");

const COMMON_STEPS = [
  step("projects", async () => (await import("./steps/projects.ts")).moveProjects),
  step("server-records", async () => (await records()).moveServerRecords),
  step("environment", async () => (await import("./steps/environment.ts")).moveEnvironment),
  step(
    "telemetry-choice",
    async () => (await import("./steps/telemetry-choice.ts")).moveTelemetryChoice,
    { once: true }, // or it would put the old choice back over one that was made since
  ),
  step("skills", async () => (await import("./steps/skills.ts")).moveSkills),
  step("instructions", async () => (await import("./steps/instructions.ts")).moveInstructions),
  step("chats", async () => (await chats()).moveChats),
];

export const MOVE_STEPS: readonly MoveStep[] = [
  ...COMMON_STEPS,
  step("cleanup", async () => (await import("./steps/cleanup.ts")).cleanOldPlaces, {
    afterAll: true,
  }),
];

/** The beta edition's copy has no cleanup: it never writes into the normal edition's folders. */
export const COPY_STEPS: readonly MoveStep[] = [
  ...COMMON_STEPS,
  step("harness-chats", async () => (await chats()).copyHarnessChats),
  step("chat-records", async () => (await records()).copyChatRecords),
];
