// The one object that every component and action works with.
import type { DesktopBridge } from "@ombrelay/types/desktop/bridge";
import { createAccount } from "../account/account.ts";
import { createRail } from "../account/rail.ts";
import { createChats } from "../chats/chats.ts";
import { createDrafts } from "../chats/drafts.ts";
import { createEngineReloads } from "../chats/engine-reloads.ts";
import { createProjects } from "../chats/projects.ts";
import { createEngineEvents } from "../clients/engine-events.ts";
import { createServer } from "../clients/server.ts";
import { createAppearance } from "./appearance.ts";
import { createDialogs } from "./dialogs.ts";
import { type Feature, slotsOf } from "./feature.ts";
import { createNotices } from "./notices.ts";
import { createPanel } from "./panel.ts";
import { createRouter } from "./router.ts";
import { createStartup } from "./startup.ts";
import { createStore } from "./store.ts";

type Needs = { bridge: DesktopBridge; features: Feature[] };

/**
 * Follows from what `createParts` returns, so a part added there is on the type by itself.
 */
export type App = ReturnType<typeof createParts> & {
  slot: ReturnType<typeof slotsOf>;
  /** Runs a feature's action, and rejects when there is none with that id. */
  run(actionId: string, args?: Record<string, unknown>): Promise<unknown>;
  start(): void;
};

export function createApp({ bridge, features }: Needs): App {
  // `slot`, `run` and `start` come after the spread, so they would win over a part of the same
  // name.
  const app: App = {
    ...createParts(bridge),
    slot: slotsOf(features),
    // Being async, it turns a missing action, or one that throws at once, into a rejection.
    // Without `args` the action gets an empty object.
    async run(actionId, args = {}) {
      const action = app.slot("actions").find(({ id }) => id === actionId);
      if (!action) throw new Error(`This page has no action "${actionId}".`);
      return action.run(app, args);
    },
    start() {
      // Features go first, so whatever they subscribe to in `start` is in place before the theme
      // is applied and the startup begins.
      for (const feature of features) feature.start?.(app);
      app.appearance.start();
      app.startup.start();
    },
  };
  return app;
}

/**
 * The order follows from what each part is given: `server` before `events` and `projects`, those
 * before `chats`, and `chats` before `engineReloads` and the rail. Each is created once, so the
 * parts share one server and one set of projects.
 */
function createParts(bridge: DesktopBridge) {
  // Its members are spread into the result, so they sit directly on the app with no `router` in
  // between, and their names must not clash with a part's.
  const router = createRouter();
  const notices = createNotices();
  const server = createServer(bridge);
  const events = createEngineEvents(server);
  const projects = createProjects({ bridge, server });
  const chats = createChats({ server, events, projects, onFailure: notices.fail });
  const account = createAccount({ bridge, server, projects });
  const engineReloads = createEngineReloads({ server, projects, chats });
  return {
    bridge,
    server,
    events,
    projects,
    chats,
    notices,
    ...router,
    account,
    rail: createRail({ bridge, server, projects, chats, account, engineReloads }),
    startup: createStartup({ bridge, server, projects }),
    engineReloads,
    drafts: createDrafts(),
    appearance: createAppearance(bridge),
    dialogs: createDialogs(),
    panel: createPanel(),
    // A window opened beside another one starts without its sidebar.
    sidebarOpen: createStore(!router.openedAsExtra),
  };
}
