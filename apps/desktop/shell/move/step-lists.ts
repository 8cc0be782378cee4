// The steps in their order. Each is loaded when it runs, so a start after the move loads none.
import { type MoveStep, oldFolders } from "./step.ts";

type Load = () => Promise<MoveStep["run"]>;

const step = (
  id: string,
  load: Load,
  rules?: Pick<MoveStep, "afterAll" | "once" | "sources">,
): MoveStep => ({
  id,
  ...rules,
  run: async (context) => (await load())(context),
});

const records = () => import("./steps/server-records.ts");
const chats = () => import("./steps/chats/chats.ts");

type Sources = NonNullable<MoveStep["sources"]>;
const projectLists: Sources = ({ desktop, server }) => [desktop.workspacesFile, server.configFile];
const database: Sources = ({ server }) => [server.runtimeDb];

const COMMON_STEPS = [
  step("projects", async () => (await import("./steps/projects.ts")).moveProjects, {
    sources: projectLists,
  }),
  step("server-records", async () => (await records()).moveServerRecords, {
    sources: (old) => [...projectLists(old), ...database(old)],
  }),
  step("environment", async () => (await import("./steps/environment.ts")).moveEnvironment, {
    sources: ({ server }) => [server.envFile],
  }),
  step(
    "telemetry-choice",
    async () => (await import("./steps/telemetry-choice.ts")).moveTelemetryChoice,
    { once: true, sources: database }, // again, it would put the old choice over one made since
  ),
  step("skills", async () => (await import("./steps/skills.ts")).moveSkills, {
    sources: (old) => oldFolders(old, "skills"),
  }),
  step("instructions", async () => (await import("./steps/instructions.ts")).moveInstructions, {
    sources: (old) => [old.member.agentsFile, ...oldFolders(old, "commands")],
  }),
  step("chats", async () => (await chats()).moveChats, {
    sources: ({ engine }) => engine.dbCandidates,
  }),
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
  step("harness-chats", async () => (await chats()).copyHarnessChats, {
    sources: ({ engine }) => ("harnessDb" in engine ? [engine.harnessDb] : []),
  }),
  step("chat-records", async () => (await records()).copyChatRecords, { sources: database }),
];
