// What every module of the runtime is handed.
import type { App } from "electron";
import type { Emitting } from "./api/objects.ts";
import type { Faults } from "./faults.ts";
import type { Schemes } from "./session/schemes.ts";
import type { Settings } from "./settings.ts";
import type { ShownRecord } from "./shown.ts";

export type Context = {
  settings: Settings;
  app: Emitting<App>;
  faults: Faults;
  schemes: Schemes;
  shown: ShownRecord;
  /** Tells the viewer and waiting control calls that something they show may have changed. */
  changed(): void;
};

export function requireReady({ app }: Pick<Context, "app">, what: string): void {
  if (!app.isReady()) throw new Error(`${what} cannot be used before the app is ready.`);
}
