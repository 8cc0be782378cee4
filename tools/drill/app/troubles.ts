// The failures that the drill injects into the whole app.
import { firstOf } from "@ombrelay/foundation/async/first-of";
import type { SignInResult } from "@ombrelay/types/desktop/sign-in";
import { waitFor } from "desktop-stand-in";
import type { Chance } from "../chance.ts";
import { below, listProcesses } from "../processes.ts";
import type { Trouble } from "../subject.ts";
import { lasting, leaveWorkRunning } from "../troubles.ts";
import type { AppScene } from "./scene.ts";
import { SERVICE_TROUBLES } from "./services.ts";

export const ENGINE = /opencode-stand-in serve/;
const CHROMIUM = /--remote-debugging-pipe/;
const [OWN, OTHER] = ["Example Works", "Ada Lind"];

/**
 * Looks only below the app's current process, so an engine or browser started by something else is
 * never hit. Gives undefined when nothing matches.
 */
export const findBelow = async ({ app }: AppScene, command: RegExp) =>
  below(app.pid, await listProcesses()).find((one) => command.test(one.command));

async function killBelow(scene: AppScene, command: RegExp) {
  await leaveWorkRunning(scene);
  const found = await findBelow(scene, command);
  // Without this, a pattern that no longer fits the command line would let the trouble pass
  // without having killed anything.
  if (!found) throw new Error(`No process below the app matches ${command}.`);
  process.kill(found.pid, "SIGKILL");
}

async function killApp(scene: AppScene) {
  await leaveWorkRunning(scene);
  // SIGKILL can't be caught, so the app gets no chance to save or clean up. Starting it again is
  // left to the caller.
  process.kill(scene.app.pid, "SIGKILL");
}

async function killWindowPage({ app, restart }: AppScene, chance: Chance) {
  const { layers } = await app.control.waitForWindow(({ foreign }) => !foreign);
  const { pageId } = layers[0]!;
  await app.control.crashPage(pageId);
  await lasting(chance);
  const showsApp = () =>
    app.control.evaluate(pageId, 'document.querySelector("nav") !== null').catch(() => false);
  // A page that is still dead never answers.
  await waitFor("the window's page to load again", () => firstOf(showsApp(), { ms: 2000 }));
  // The driver never uses a page again once it has crashed.
  await restart();
}

/** The agent's tabs come and go, so it may take several tries to hit one. */
const killTabPage = ({ app }: AppScene) =>
  waitFor("a tab of the agent", async () => {
    // A tab may close between the listing and the crash. The failed crash then counts as false,
    // and another try lists the tabs afresh.
    const tab = (await app.control.pages()).findLast(({ url }) => url.includes("/page/"));
    return (
      tab &&
      app.control.crashPage(tab.pageId).then(
        () => true,
        () => false,
      )
    );
  });

async function whileDiskIsFull({ disk, app }: AppScene, chance: Chance, act?: () => unknown) {
  await disk!.fill();
  try {
    await app.control.resume(); // the scheduler looks for due tasks
    await lasting(chance);
    // Runs before the disk is freed, so an app killed here dies while it still has no space.
    await act?.();
  } finally {
    // Also runs when a step above fails, or the full disk would spoil all later troubles.
    await disk!.free();
  }
}

async function signIn(scene: AppScene) {
  const { app } = scene;
  await app.button("Sign in").click();
  const choice = app.button(`Use ${OWN}`);
  // Signing in leads either to the choice of an organisation or straight to the app, so this waits
  // for whichever shows first. Only without the settings button is there still a choice to make.
  await choice.or(app.button("Settings")).first().waitFor();
  if (!(await app.button("Settings").isVisible())) await chooseOrganisation(scene, OWN);
}

/**
 * Each refresh spends the saved token. When the app dies before it has saved the new one, nothing
 * but a new sign-in helps.
 */
async function restartAfterKill(scene: AppScene) {
  await scene.restart();
  const { app } = scene;
  // The forced call makes the app use its saved token, so the state is read only after it.
  await app.callBridge("brivaneAuth.memberships", { force: true });
  const state = await app.callBridge<SignInResult>("brivaneAuth.getState");
  if (state.ok && state.value.notice === "sign-in-expired") await signIn(scene);
}

async function chooseOrganisation({ app }: AppScene, name: string) {
  await app.button(`Use ${name}`).click();
  // The button goes away once its organisation is in use, so the next step can't act on the former
  // one.
  await app.button(`Use ${name}`).waitFor({ state: "detached" });
}

async function switchOrganisation(scene: AppScene, chance: Chance) {
  const { app, clients } = scene;
  await app.openSettings("Account");
  await chooseOrganisation(scene, OTHER);
  await lasting(chance);
  // Between the two switches the clients went on writing, so the ledgers now hold entries that
  // this organisation can't show.
  await chooseOrganisation(scene, OWN);

  // What was written meanwhile belongs to the other organisation, and can only be read there.
  const goOn = await clients.rest();
  try {
    await chooseOrganisation(scene, OTHER);
    for (const [store, ledger] of clients.ledgers) {
      // Takes the entries found in the other organisation out of the ledger, or they would later
      // count as lost. Stores without the mark, such as uploads, keep theirs, as they can be read
      // in either organisation.
      if (store.isByOrganisation) ledger.forgetFoundIn(await store.read());
    }
    // Has to come before the clients go on, or their next writes would land in the other
    // organisation again.
    await chooseOrganisation(scene, OWN);
  } finally {
    goOn();
  }
}

/**
 * Both troubles that fill the disk rely on there being one, and a scene may have none.
 */
const hasDisk = ({ disk }: AppScene) => disk !== undefined;

export const APP_TROUBLES: readonly Trouble<AppScene>[] = [
  { name: "the app is killed", run: (scene) => killApp(scene).then(() => restartAfterKill(scene)) },
  { name: "the app quits", run: (scene) => leaveWorkRunning(scene).then(scene.restart) },
  { name: "the app's engine is killed", run: (scene) => killBelow(scene, ENGINE) },
  {
    name: "Chromium is killed",
    // The app may or may not survive the loss of its browser. The restart handles both, as it ends
    // an app that still runs.
    run: (scene) => killBelow(scene, CHROMIUM).then(() => restartAfterKill(scene)),
  },
  { name: "the window's page is killed", run: killWindowPage },
  { name: "a tab's page is killed", run: killTabPage },
  { name: "the app's disk is full", isPossible: hasDisk, run: whileDiskIsFull },
  {
    name: "the app's disk is full, and the app is killed",
    isPossible: hasDisk,
    async run(scene, chance) {
      // Resolves only once the disk has space again, so the restart doesn't meet a full one.
      await whileDiskIsFull(scene, chance, () => process.kill(scene.app.pid, "SIGKILL"));
      await restartAfterKill(scene);
    },
  },
  ...SERVICE_TROUBLES,
  {
    name: "the member signs out, and in again",
    async run(scene, chance) {
      await scene.app.openSettings("Account");
      await scene.app.button("Sign out").click();
      await lasting(chance);
      await signIn(scene);
    },
  },
  { name: "the member switches the organisation, and back", run: switchOrganisation },
];
