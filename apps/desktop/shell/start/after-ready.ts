// What runs once the runtime is ready. Nothing slow may stand before the windows. A step that catches
// its failure is one that the app can do without.
import { optionalStep } from "@ombrelay/foundation/async/optional-step";
import { messageOf } from "@ombrelay/foundation/values/errors";
import type { BrivaneAuthState } from "@ombrelay/types/desktop/sign-in";
import { app, nativeTheme, powerMonitor, session } from "electron";
import { runGuardedSteps } from "../lifecycle/guarded-steps.ts";
import type { QuitHold } from "../lifecycle/quit-hold.ts";
import { wakeSchedulerOnResume } from "../scheduled-tasks/hooks.ts";
import { forwardedDeepLinks } from "../windows/deep-links.ts";
import { installMediaPermissionHandlers } from "../windows/permissions.ts";
import type { Parts } from "./parts.ts";

/** Whatever fails, the member gets a window; its page then starts the boot by asking for it. */
export async function startAfterReady(parts: Parts, quit: QuitHold) {
  try {
    await runStartupAfterReady(parts, quit);
  } catch (error) {
    // The quit has closed a window while its page loaded, and no other window is wanted.
    if (quit.quitting()) return;
    console.error("[main] startup failed, creating window anyway:", error);
    await parts.windows.createMainWindow().catch((failure) => {
      console.error("[main] failed to create window after startup error:", failure);
    });
  }
}

async function runStartupAfterReady(parts: Parts, quit: QuitHold) {
  const { workspaces, system, windows, menu, uiControl, runtime, updater, browser } = parts;

  if (await updater.startRememberedUpdate()) return app.quit();
  // A quit that came meanwhile would leave the marker behind, as a crash does.
  if (!quit.quitting()) parts.telemetry.trackRun({ app, isQuitting: quit.quitting });

  installMediaPermissionHandlers(session.defaultSession, windows.registry.liveAppWindows);
  parts.artifacts.servePreviews();
  browser.preparePartition();
  await optionalStep("clearing a former member's browser", browser.clearWithoutMember, undefined);
  wakeSchedulerOnResume(powerMonitor, runtime.manager.wakeScheduledTasks);
  parts.account.onMemberLeft(runtime.manager.memberLeft);
  let lastMember: string | undefined;
  const noteMember = ({ user }: BrivaneAuthState) => {
    if (!user) return;
    void runtime.manager.memberSignedIn(user.sub);
    if (lastMember !== undefined && lastMember !== user.sub) {
      // Whoever left may have signed in elsewhere from there. Their own return finds them running.
      system.terminals.endAll();
      parts.scheduledTasks.closeNotifications();
    }
    lastMember = user.sub;
  };
  parts.account.session.subscribe(noteMember);
  parts.account.onOrganisationChanged(runtime.manager.organisationChanged);
  nativeTheme.on("updated", windows.appearance.applyWindowsTitleBarOverlay);

  const { brandAppName } = await workspaces.store.getDesktopBootstrapConfig();
  menu.applyDisplayName(brandAppName, { renameApp: true });
  // Before the boot, since a move ends this run.
  if (await updater.offerMoveToApplications()) return;
  menu.install();

  // An engine that an earlier run left behind is in nobody's way: the new one takes another port.
  const { prepareFreshRuntime } = runtime.manager;
  await optionalStep("ending the engines of an earlier run", prepareFreshRuntime, undefined);
  // A quit that came meanwhile has run its shutdown already, and would not stop what starts now.
  if (quit.quitting()) return;
  // Before the boot, so that the engine inherits the path of the bridge's discovery file.
  await uiControl.server.start().catch((error) => {
    console.warn("[ui-control] failed to start", error);
  });
  // Begun before the boot, which copies the skills for the engine. Not waited for, since the folder
  // may be a link to a slow drive; the engine also gets a skill that comes back later.
  void optionalStep(
    "the skills that a crash left set aside",
    parts.skills.folder.restore,
    undefined,
  );
  // Without secure storage nobody is signed in.
  runtime.bootstrap
    .ensure()
    .then(parts.account.session.getState)
    .then(noteMember, () => {});

  windows.registry.queueDeepLinks(forwardedDeepLinks(process.argv));
  await windows.registry.holdDeepLinks(() =>
    windows.saved.restoreAppWindows(windows.createAppWindow),
  );
  if (!quit.quitting()) await windows.createMainWindow();
  // Also when the shutdown page has interrupted the load of the window's own.
  if (quit.quitting()) return;

  void runGuardedSteps([
    { name: "Start menu shortcut", run: system.shortcut.registerWindowsDisplayShortcut },
    ...parts.move.leftoverSteps,
  ]);
  void updater.ensureAutoUpdater();
  // So that the agent's first call has an answer.
  browser.switches.askOrganisation();
  parts.account.startBrivaneKeepFresh().catch((error) => {
    console.warn(`[brivane-auth] keep-fresh could not start: ${messageOf(error)}`);
  });
}
