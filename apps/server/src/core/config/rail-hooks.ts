// What the layers below the capability rail need of it.
import type { WorkspaceInfo } from "./workspace-info.ts";

/** A skill as the organisation's catalogue lists it. */
export type SkillIndexEntry = {
  name: string;
  type: "skill-md";
  title?: string;
  description: string;
  marketplaceName?: string;
  pluginName?: string;
  /** Begins with "skill://". */
  url: string;
  /** "skill:" and a name, or "plugin:", a plugin, ":" and a skill. */
  capability: string;
  provenance?: {
    source: { kind: string; ownerName?: string | null };
    trust: "organization" | "untrusted";
  };
};

export type RailHooks = {
  /** The organisation's catalogue, or `noRail` when none is configured. Never throws. */
  readSkills(): Promise<
    { ok: true; skills: readonly SkillIndexEntry[] } | { ok: false; noRail?: boolean }
  >;
  /** Called for each request that registers the rail, whether or not it was answered. */
  recordRegistrationPost(workspace: WorkspaceInfo, isAccepted: boolean): void;
  /** The engine has dropped its connections. */
  markOmbrelayCloudMcpStale(workspace: WorkspaceInfo): void;
  /** Delivers the stored entry again and logs what goes wrong. Never throws. */
  reconcile(workspace: WorkspaceInfo, trigger: "startup" | "engine_reload"): Promise<void>;
};
