// Makes one of each object, in order: a line for each feature, whose wiring is a file beside this.
// A failure here ends the start, so what reads a file must also do without it.
import { BUILD_IS_TEST_BUILD } from "@ombrelay/foundation/build/build-settings";
import { app } from "electron";
import { createMemberKey } from "../bridge/member-key.ts";
import { setWebViewSwitches } from "../lifecycle/web-view-switches.ts";
import { createWindowRegistry } from "../windows/registry.ts";
import { chooseKeyring, wireAccount } from "./account.ts";
import { type Artifacts, registerSchemes, wireArtifacts } from "./artifacts.ts";
import { locateBridgeScripts } from "./bridge-scripts.ts";
import { type Browser, wireBrowser } from "./browser.ts";
import { readEarlierRuns } from "./earlier-runs.ts";
import type { Launch } from "./launch.ts";
import { openMainLog } from "./log.ts";
import { wireMenu } from "./menu.ts";
import { wireMove } from "./move.ts";
import { finishPendingReset, wireReset } from "./reset.ts";
import { type Runtime, wireRuntime } from "./runtime.ts";
import { wireScheduledTasks } from "./scheduled-tasks.ts";
import { wireShutdown } from "./shutdown.ts";
import { wireSkills } from "./skills.ts";
import { wireSystem } from "./system.ts";
import { type Telemetry, wireTelemetry } from "./telemetry.ts";
import { wireUiControl } from "./ui-control.ts";
import { wireUpdater } from "./updater.ts";
import { wireWindows } from "./windows.ts";
import { wireWorkspaces } from "./workspaces.ts";

export type Parts = Awaited<ReturnType<typeof wireParts>>;

/**
 * Each part is handed the ones made above it. Where two need each other, the earlier one gets an
 * arrow that reads a constant declared further down, such as `runtime` or `artifacts`. Calling
 * such an arrow before that line has run throws a ReferenceError, so a part may keep it while
 * being wired but not call it. Before moving a line, check which values it reads at once and which
 * only later.
 */
export async function wireParts(launch: Launch) {
  registerSchemes();
  const registry = createWindowRegistry();
  // Before the first wait: the link that launches the app on macOS is lost if nothing listens.
  app.on("open-url", (event, url) => {
    event.preventDefault();
    // The registry is made before any window, so it can take links this early.
    registry.queueDeepLinks([url]);
  });
  const mainLog = openMainLog(launch);
  // The log is open by now, so a warning from the cleanup lands in it. The earlier runs are read
  // afterwards, from what the cleanup left.
  finishPendingReset(launch);
  const earlierRuns = readEarlierRuns(launch);
  const move = wireMove(launch, { telemetry: () => telemetry });

  const { commandLine } = app;
  // Electron wants Chromium's switches set before its ready event, so this comes ahead of the
  // parts that make windows.
  await setWebViewSwitches({ commandLine, testBuild: BUILD_IS_TEST_BUILD, env: launch.env });
  chooseKeyring(launch);
  const bridgeScript = await locateBridgeScripts(launch);

  const workspaces = wireWorkspaces(launch);
  const system = wireSystem(launch, { registry, mainLog, workspaces });
  const openArtifactLink = (url: string): boolean => artifacts.handleLink(url);
  const windows = wireWindows(launch, {
    registry,
    bridgeScript,
    workspaces,
    system,
    // An artifact's link ends here with `true`. For another address the left side is `false`, and
    // the browser part picks the panel or the system's browser.
    openWebAddress: async (url) => openArtifactLink(url) || browser.openWebAddress(url),
    openArtifactLink,
  });
  const menu = wireMenu(launch, { windows, system });
  const uiControl = wireUiControl(launch, { windows });
  const memberKey = createMemberKey();
  const account = wireAccount(launch, {
    mainLog,
    workspaces,
    system,
    windows,
    memberKey,
    // The account and the runtime need each other. The runtime reads `account.serverPorts` as it
    // is made, so this side has to wait for a call.
    serverInfo: () => runtime.manager.ombrelayServerInfo(),
    telemetry: () => telemetry,
    onArtifactChanged: (id) => artifacts.noteChange(id),
  });
  // The types stated here and on `browser`, `artifacts` and `runtime` let the type checker settle
  // the arrows above without inferring in a circle.
  const telemetry: Telemetry = await wireTelemetry(launch, {
    mainLog,
    workspaces,
    windows,
    account,
    runtimeManager: () => runtime.manager,
  });
  const skills = wireSkills(launch, { account });
  const scheduledTasks = wireScheduledTasks(launch, {
    windows,
    account,
    memberKey,
    serverInfo: () => runtime.manager.ombrelayServerInfo(),
  });
  const browser: Browser = wireBrowser(launch, {
    bridgeScript,
    system,
    windows,
    account,
    openArtifactLink,
  });
  const artifacts: Artifacts = wireArtifacts(launch, { system, windows, account, browser });
  // Comes after the artifacts and the scheduled tasks because it reads `printPort` and `hooks` at
  // once.
  const runtime: Runtime = wireRuntime(launch, {
    move,
    registry,
    workspaces,
    account,
    browser,
    print: artifacts.printPort,
    scheduledTaskHooks: scheduledTasks.hooks,
    telemetry,
  });
  const shutdown = wireShutdown(launch, {
    account,
    windows,
    artifacts,
    runtime,
    uiControl,
    move,
    telemetry,
  });
  const updater = wireUpdater(launch, { windows, browser, shutdown });
  const reset = wireReset(launch, { system, windows, runtime, uiControl });

  // The registry isn't listed by itself; it is reached as `windows.registry`.
  return {
    launch,
    mainLog,
    earlierRuns,
    move,
    workspaces,
    system,
    windows,
    menu,
    uiControl,
    memberKey,
    account,
    telemetry,
    skills,
    browser,
    artifacts,
    scheduledTasks,
    runtime,
    shutdown,
    updater,
    reset,
  };
}
