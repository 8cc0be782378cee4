// Who is signed in, which organisation the app acts for, and the setup that gives the agent its models.
import type { DesktopBridge } from "@ombrelay/types/desktop/bridge";
import type { SetupStep } from "@ombrelay/types/desktop/setup";
import type { BrivaneAuthState } from "@ombrelay/types/desktop/sign-in";
import { createStore } from "../app/store.ts";
import type { Projects } from "../chats/projects.ts";
import { toFailure, unwrap } from "../clients/failure.ts";
import { recordScreen, recordUsage } from "../clients/records.ts";
import type { Server } from "../clients/server.ts";
import { chatModelsOf, type Model, providerOf } from "./models.ts";

const STEPS: SetupStep[] = ["provisioning", "config"];

type Binding = {
  brivaneOrgId?: string;
  /** The member whose choice `brivaneOrgId` is. */
  brivaneOrgAccount?: string;
  brivaneOrgIdByAccount?: Record<string, string>;
};

type Needs = { bridge: DesktopBridge; server: Server; projects: Projects };

export function createAccount({ bridge, server, projects }: Needs) {
  const { brivaneAuth } = bridge;
  /** Undefined until it is known. */
  const signIn = createStore<BrivaneAuthState | undefined>(undefined);
  /** Why the sign-in couldn't be read, or the last attempt failed. */
  const signInFailure = createStore<unknown>(undefined);
  const organisationId = createStore<string | undefined>(undefined);
  const models = createStore<Model[]>([]);
  /** The organisation's desktop configuration, as last received. */
  const policies = createStore<Record<string, unknown> | undefined>(undefined);

  const readBinding = async () =>
    (await server.ask<{ ombrelay: Binding }>("GET /app/config")).ombrelay;

  async function writeBinding(binding: Binding) {
    await server.ask("PATCH /app/config", { ombrelay: binding });
    await brivaneAuth.orgChanged();
  }

  async function fetchModels() {
    const projectId = projects.usual()?.id ?? (await projects.ensureChatFolder());
    const listed = await server.askIn<{ models: Model[] }>(projectId, "GET /brivane-models");
    return chatModelsOf(listed.models);
  }

  async function offerModels(offered: Model[]) {
    const provider = { brivane: providerOf(offered) };
    await server.ask("PATCH /runtime-config/providers", { provider });
    models.set(offered);
  }

  async function setUp() {
    const { reportState } = bridge.setup;
    let step: SetupStep = "provisioning";
    try {
      reportState({ phase: "running", step, steps: STEPS });
      const offered = await fetchModels();
      step = "config";
      reportState({ phase: "running", step, steps: STEPS });
      await offerModels(offered);
      await bridge.move.setupRan();
      reportState({ phase: "complete" });
    } catch (error) {
      reportState({ phase: "failed", step, message: toFailure(error).message });
      recordScreen(server, {
        kind: "models",
        outcome: step === "config" ? "write_failed" : "load_failed",
      });
      throw error;
    }
  }

  async function chooseOrganisation(brivaneOrgId: string) {
    const { sub } = signIn.get()!.user!;
    const brivaneOrgIdByAccount = {
      ...(await readBinding()).brivaneOrgIdByAccount,
      [sub]: brivaneOrgId,
    };
    await writeBinding({ brivaneOrgId, brivaneOrgAccount: sub, brivaneOrgIdByAccount });
    policies.set(undefined);
    await setUp();
    organisationId.set(brivaneOrgId);
  }

  async function followSignIn(call: ReturnType<typeof brivaneAuth.getState>) {
    signInFailure.set(undefined);
    await call.then(unwrap).then(signIn.set, signInFailure.set);
  }

  return {
    signIn,
    signInFailure,
    organisationId,
    models,
    policies,
    chooseOrganisation,
    refreshModels: async () => offerModels(await fetchModels()),

    start() {
      brivaneAuth.onStateChanged((state) => {
        if (state.user?.sub !== signIn.get()?.user?.sub) organisationId.set(undefined);
        signIn.set(state);
      });
      void followSignIn(brivaneAuth.getState());
    },

    /** Resolves when the attempt is over; its failure goes to `signInFailure`. */
    async beginSignIn({ create = false } = {}) {
      recordUsage(server, "step", create ? "create_account_pressed" : "sign_in_pressed");
      await followSignIn(brivaneAuth.signIn(navigator.language.slice(0, 2), { create }));
      if (signIn.get()?.user) recordUsage(server, "step", "signed_in");
    },

    /** Takes up the member's last choice. Without one, `organisationId` stays undefined. */
    async restoreOrganisation(sub: string) {
      const { brivaneOrgId, brivaneOrgAccount, brivaneOrgIdByAccount } = await readBinding();
      if (brivaneOrgId && brivaneOrgAccount === sub) {
        // With the models already offered the cloud isn't needed, so the app opens offline too.
        if (await bridge.move.setupPending()) await setUp();
        return organisationId.set(brivaneOrgId);
      }
      const lastChoice = brivaneOrgIdByAccount?.[sub];
      if (lastChoice) return await chooseOrganisation(lastChoice);
      // No call may go out for the organisation of whoever was signed in before.
      if (brivaneOrgId) await writeBinding({ brivaneOrgId: "", brivaneOrgAccount: "" });
      bridge.setup.reportState({ phase: "waiting", for: "organization" });
    },
  };
}
