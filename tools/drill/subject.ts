// What the drill needs of the thing that it drills: the server alone, or the whole app.
import type { Chance } from "./chance.ts";
import type { Clients } from "./clients.ts";
import type { Disk } from "./disk.ts";
import type { Store } from "./stores.ts";

export type Trouble<Scene> = {
  name: string;
  /** Whether the clients should notice nothing. */
  isHarmless?: boolean;
  /** Where the system doesn't support it, the failure is skipped. */
  isPossible?(scene: Scene): boolean;
  /** The failure is over when it returns. May return the problems that it has seen. */
  run(scene: Scene, chance: Chance): Promise<unknown>;
};

export type SceneNeeds = {
  /** Ends what the scene starts, the last one first. */
  parts: AsyncDisposableStack;
  chance: Chance;
  /** For a problem that is noticed between the checks. */
  report(what: string): void;
  onFailedWrite(store: Store, error: unknown): void;
};

export type Busy = { clients: Clients; disk: Disk | undefined };

export type Subject<Scene extends Busy> = {
  open(needs: SceneNeeds): Promise<Scene>;
  troubles: readonly Trouble<Scene>[];
  /** Resolves once the agent does its work again, and rejects when that takes too long. */
  recover(scene: Scene): Promise<void>;
  megabytes(scene: Scene): Promise<number>;
  /** What must hold after every trouble. Each returns what doesn't. */
  checks: readonly ((scene: Scene) => Promise<string[]>)[];
  /** How much work of each kind the checks had to look at. */
  summary?(scene: Scene): Promise<string>;
};
