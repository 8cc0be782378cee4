// The whole bridge object against the started shell. The window shows an empty page, so that every
// message is the test's own.
import assert from "node:assert/strict";
import { after, test } from "node:test";
import { BRIDGE_GLOBAL } from "@ombrelay/types/desktop/bridge";
import type { DesktopCommandMap } from "@ombrelay/types/desktop/commands";
import { waitFor } from "desktop-stand-in";
import { startSite } from "./browser-site.ts";
import { startApp } from "./start-app.ts";

/**
 * The site and the app start once, and the three tests share them in this order. The first needs
 * the shell's real answers to commands. The last diverts messages and nothing here undoes that, so
 * a test that needs real answers must run before it. The list of members is also read once, from
 * the running page, so a member that is added to the bridge is tested without being listed, as
 * long as destinationOf derives its channel.
 */
const site = await startSite();
after(site.stop);
/**
 * The start address is the page's address with /index.html behind it. The site still serves the
 * empty page there: a path such as /page/0/index.html is split at its slashes, and just "page" and
 * "0" are read.
 */
const app = await startApp({
  signedIn: false,
  env: { OMBRELAY_START_URL: `${site.page("")}/index.html` },
});

/**
 * Outcomes are compared as text, and JSON.stringify gives no text for undefined, so String turns
 * that into the word undefined. A command that returns nothing thus differs from one that returns
 * null.
 */
const NOTHING = /^undefined$/;
const NULL = /^null$/;
const FALSE = /^false$/;

/** Reset ends the app, and has a test of its own. */
type Command = Exclude<keyof DesktopCommandMap, "nukeOmbrelayAndOpencodeConfigAndExit">;

/** In the order of the calls: each command's result as JSON, or its refusal, given no arguments. */
const OUTCOMES: Record<Command, RegExp> = {
  runtimeBootstrap: /^{"ok":true/,
  runtimeBootstrapRetry: /^{"ok":true/,
  setupStateGet: /"phase":"idle"/,
  engineStart: /projectDir is required/,
  engineStop: /"running":false/,
  engineRestart: /"running":true,"runtime"/,
  engineInfo: /"running":true,"runtime"/,
  engineDoctor: /"found":true/,
  engineInstall: /without an engine to install/,
  prepareFreshRuntime: NOTHING,
  runtimeStatus: /"lifecycleState":"running"/,
  ombrelayServerRestart: /"clientToken":"\w/,
  ombrelayServerInfo: /"clientToken":"\w/,
  sandboxCleanupOmbrelayContainers: /nothing to remove/,
  opencodeMcpAuth: /a connector's name are required/,
  setOrgAgentEngine: FALSE,
  mcpAuthorizeRefused: FALSE,

  workspaceBootstrap: /"name":"garden"/,
  workspaceSetSelected: /"selectedId":""/,
  workspaceSetRuntimeActive: /"watchedId":null/,
  workspaceCreate: /folderPath is required/,
  workspaceCreateRemote: /baseUrl is required/,
  workspaceUpdateRemote: /workspaceId is required/,
  workspaceUpdateDisplayName: /workspaceId is required/,
  workspaceForget: /workspaceId is required/,
  workspaceAddAuthorizedRoot: /workspacePath and folderPath are required/,
  workspaceOmbrelayRead: /"authorizedRoots":\[\]/,
  workspaceOmbrelayWrite: /Wrote .*workspace-configs/,
  workspaceExportConfig: /workspaceId is required/,
  workspaceImportConfig: /archivePath is required/,
  createProjectFolder: /Project"$/,
  getDesktopBootstrapConfig: /"fromFile":false/,
  debugDesktopBootstrapConfig: /"exists":false/,
  setDesktopBootstrapConfig: /baseUrl is required/,
  clearDesktopBootstrapConfig: NOTHING,
  resetOmbrelayState: NOTHING,
  resetOpencodeCache: /"removed":\[\]/,
  nukeOmbrelayAndOpencodeConfigPreview: /"deletePaths":\["/,

  appBuildInfo: /"version":"\d/,
  updaterEnvironment: /"supported":true/,
  getUiControlBridgeInfo: /"token":"\w/,
  getOmbrelayUiMcpCommand: NULL,
  getOmbrelayUiMcpEnvironment: /ombrelay-ui-control\.json/,
  getComputerUseMcpCommand: /Computer Use is not available/,
  checkComputerUsePermissions: /"error":"Helper binary not found/,
  listRunningApps: /"apps":\[\]/,
  openComputerUsePermissionSetup: /Error: Helper binary not found/,
  openComputerUsePermissionSettings: /Error: Helper binary not found/,
  pickDirectory: NULL,
  pickFile: NULL,
  pickFilesToAttach: NULL,
  saveFile: NULL,

  resolveSkillRoot: /skills"$/,
  listLocalSkills: /^\[\]$/,
  listSkillsElsewhere: /^\[\]$/,
  importSkill: /sourceDir is required/,
  importSkillElsewhere: /folder is required/,
  checkMoveSkills: /bundle must be a zip/,
  bringInMoveSkills: /bundle must be a zip/,
  installSkillTemplate: /must be kebab-case/,
  readLocalSkill: /must be kebab-case/,
  writeLocalSkill: /must be kebab-case/,
  uninstallSkill: /must be kebab-case/,
  skillFiles: NULL,
  skillDraftState: /"exists":false/,
  skillDraftSave: /not inside a scratch directory/,
  skillDraftFiles: /not inside a scratch directory/,
  skillDraftFile: /not inside a scratch directory/,

  writeCustomInstructions: /Saved instructions/,
  readCustomInstructions: /"content":"","exists":true/,
  readProjectInstructions: /not one of your folders/,
  writeProjectInstructions: /not one of your folders/,
  readOpencodeConfig: /scope must be 'project'/,
  writeOpencodeConfig: /scope must be 'project'/,
  opencodeCommandList: /scope must be 'workspace'/,
  opencodeCommandRead: /valid command name is required/,
  opencodeCommandWrite: /command\.name is required/,
  opencodeCommandDelete: /: name is required/,

  __openPath: /Path is required/,
  __openMainLogFolder: /^""$/,
  __revealItemInDir: /Path is required/,
  __trashItem: /not in one of your folders/,
  __getFileIcon: NULL,
  __getApplicationsForFile: /^\[\]$/,
  __openWithApp: /app path are required/,
  __fetch: /only public https addresses/,
  __homeDir: /home"$/,
  __documentsDir: /Documents"$/,
  __ranHereBefore: FALSE,
  __joinPath: /^"\."$/,
  __applyBrandAppName: /"appName":"\w/,
  __setZoomFactor: FALSE,
  __setNativeTheme: /theme source must be/,
  __setApplicationMenuVisible: FALSE,
  __setApplicationMenuSettingsShown: FALSE,
  __setApplicationMenuMacState: /"ready":false/,
  __setApplicationMenuText: /words are required/,
  __setDialogText: NOTHING,
  __setBrowserSwitchedOn: FALSE,
  __notifyChatWaiting: NOTHING,
  __windowFocused: /^true$/,
  __openAppWindow: /^true$/,
};

/** A member's channel is "ombrelay:GROUP:MEMBER", with these words for the group… */
const GROUP_WORDS: Record<string, string> = {
  brivaneAuth: "brivane-auth",
  publishedArtifacts: "published-artifact",
};

/** …and these exceptions. A second word is the command that the member stands for. */
const IRREGULAR: Record<string, string> = {
  invokeDesktop: "desktop",
  acknowledgeLastRun: "last-run:acknowledge",
  "setup.getState": "desktop setupStateGet",
  "setup.onStateChanged": "setup:state",
  "nuke.preview": "desktop nukeOmbrelayAndOpencodeConfigPreview",
  "nuke.execute": "desktop nukeOmbrelayAndOpencodeConfigAndExit",
  "system.getArchitectureInfo": "system:architecture",
  "system.getMicrophoneStatus": "system:microphoneStatus",
  "migration.readSnapshot": "migration:read",
  "migration.ackSnapshot": "migration:ack",
  "brivaneAuth.orgChanged": "brivane-org:changed",
  "brivaneAuth.onStateChanged": "brivane-auth:state",
  "publishedArtifacts.setBounds": "published-artifact:bounds",
  "browser.setBounds": "browser:bounds",
  "browser.setScreen": "browser:screen",
  "browser.getState": "browser:state",
  "browser.onStateChange": "browser:state",
  "browser.showTabContextMenu": "browser:tabContextMenu",
  "browser.showMessageMenu": "browser:messageContextMenu",
};

/**
 * Needs a dot, "on" and a capital letter: browser.onStateChange counts as a subscription,
 * brivaneAuth.orgChanged does not and is tested as a member that sends.
 */
const isSubscription = (member: string) => /\.on[A-Z]/.test(member);

/**
 * Returns a channel, or a channel and a command with a blank between them. So browser.closeTab
 * gives "ombrelay:browser:closeTab", while setup.getState gives "ombrelay:desktop setupStateGet",
 * which the sending test splits again.
 */
function destinationOf(member: string) {
  // Must come before the general rule, which needs a dot in the name: invokeDesktop would
  // otherwise have an empty second part and end in a bare colon.
  if (IRREGULAR[member]) return `ombrelay:${IRREGULAR[member]}`;
  const [group = "", name = ""] = member.split(".");
  if (group === "dev") return `ombrelay:desktop __${name}`;
  const verb = name.replace(/^on([A-Z])/, (_, first: string) => first.toLowerCase());
  // Subscriptions have dashes in their last word except those of the menu group. Among the other
  // members, just the groups that begin with "move" or "published" have them.
  const hasDashes = isSubscription(member) ? group !== "menu" : /^(move|published)/.test(group);
  // The line for the verb has already lowered the letter after "on", so no dash comes first:
  // onTabMoved would become tabMoved and then tab-moved.
  const word = hasDashes ? verb.replace(/[A-Z]/g, (letter) => `-${letter.toLowerCase()}`) : verb;
  return `ombrelay:${GROUP_WORDS[group] ?? group}:${word}`;
}

/** Every function of the object that the page really got. */
const members = await app.page.evaluate<string[]>(`
  Object.entries(${BRIDGE_GLOBAL}).flatMap(([group, value]) =>
    typeof value === "function"
      ? group
      : Object.keys(value).filter((name) => typeof value[name] === "function").map((name) => group + "." + name),
  )`);

// Runs through the table in its written order, because a command sees what earlier ones did. The
// engine is stopped, then restarted, and engineInfo finds it running; the instructions are written
// before they are read, so they exist.
test("every desktop command is answered by its own handler, also without arguments", async () => {
  for (const [command, expected] of Object.entries(OUTCOMES)) {
    // A result becomes JSON and a refusal becomes its error text, so one pattern can check either.
    // A handler that answers where a refusal is expected fails the match as well.
    const outcome = await app
      .callBridge("invokeDesktop", command)
      .then((result) => String(JSON.stringify(result)), String);
    assert.match(outcome, expected, `${command} gave ${outcome}`);
  }
});

test("every subscription hears its own channel and no other", async () => {
  const subscriptions = members.filter(isSubscription);
  // Without this, a bridge with no subscriptions would compare two empty lists and pass.
  assert.ok(subscriptions.length > 0);
  // One member hands its callback the payload's id alone.
  const subscribe = (member: string) =>
    `${BRIDGE_GLOBAL}.${member}((got) => heard.push(["${member}", got.id ?? got]));`;
  // The closing undefined is the script's value. Otherwise that would be whatever the last
  // subscription returns, which evaluate would try to hand back to the test.
  await app.page.evaluate(`window.heard = []; ${subscriptions.map(subscribe).join("")} undefined`);

  const [window] = await app.control.windows();
  const expected = subscriptions.map((member) => [member, destinationOf(member)]);
  // Each payload carries its own channel as its id, so the recorded pair shows which message a
  // callback got. A callback on a wrong channel gives a wrong pair, and one that hears a second
  // channel gives an extra pair.
  for (const channel of subscriptions.map(destinationOf)) {
    await app.control.sendToPage(window!.layers[0]!.pageId, channel, { id: channel });
  }
  // Sent last as a marker. Once its class is on the page, the messages sent before it have been
  // delivered, and the list can be read without a fixed delay.
  await app.control.sendToPage(window!.layers[0]!.pageId, "ombrelay:window:fullScreen", true);
  await app.page.locator("html.ombrelay-fullscreen").waitFor({ state: "attached" });
  assert.deepEqual(await app.page.evaluate("heard"), expected);
});

test("every other member sends on its own channel, where the shell has a receiver", async () => {
  await app.control.divertMessages();
  const sent = () =>
    waitFor("a message", async () => {
      const messages = await app.control.takeDivertedMessages();
      // An empty batch gives false, which makes waitFor ask again; otherwise the batch itself is
      // the result.
      return messages.length > 0 && messages;
    });

  for (const member of members.filter((one) => !isSubscription(one) && one !== "pathForFile")) {
    await app.callBridge(member, "argument");
    // For "ombrelay:desktop setupStateGet" the command must arrive as the first argument, before
    // "argument". Where there is no blank, command is undefined and "argument" stands alone.
    const [channel, command] = destinationOf(member).split(" ");
    const args = command ? [command, "argument"] : ["argument"];
    // The member's name is on both sides just so that a failure shows it. The comparison is
    // partial, so further fields of a message don't matter.
    assert.partialDeepStrictEqual(
      { member, sent: await sent() },
      { member, sent: [{ channel, args, hasReceiver: true }] },
    );
  }

  // Loading the page again must send exactly these three reads, in this order and without
  // arguments. The loop has taken its own messages by now, so they can't mix with these.
  await app.page.reload();
  const reads = ["desktop-bootstrap", "last-run", "move"].map((name) => `ombrelay:${name}-sync`);
  assert.deepEqual(
    await sent(),
    reads.map((channel) => ({ channel, args: [], hasReceiver: true })),
  );
});
