// The failures that the drill injects into the whole app.
import { waitFor } from "desktop-stand-in";
import type { Chance } from "../chance.ts";
import { below, listProcesses } from "../processes.ts";
import type { Trouble } from "../subject.ts";
import { lasting } from "../troubles.ts";
import type { AppScene } from "./scene.ts";

/** The cloud's services, by how their paths begin. */
const SERVICES = {
  "the model API": "/v1/chat",
  "the sign-in": "/oauth",
  "the platform API": "/api/vantor/v1",
  "the rail": "/api/vantor/mcp",
  "the telemetry relay": "/v1/telemetry",
  "the whole cloud": "/",
};

async function killBelow({ app, agent }: AppScene, command: RegExp) {
  // Something that has to go together with its parents.
  await agent.startLongCommand().catch(() => {});
  const found = below(app.pid, await listProcesses()).find((one) => command.test(one.command));
  if (!found) throw new Error(`No process below the app matches ${command}.`);
  process.kill(found.pid, "SIGKILL");
}

async function killApp(scene: AppScene) {
  await scene.agent.startLongCommand().catch(() => {});
  process.kill(scene.app.pid, "SIGKILL");
}

async function whileDiskIsFull({ disk }: AppScene, chance: Chance, act?: () => unknown) {
  await disk!.fill();
  try {
    await lasting(chance);
    await act?.();
  } finally {
    await disk!.free();
  }
}

async function chooseOrganisation({ app }: AppScene, name: string) {
  await app.button(`Use ${name}`).click();
  await app.button(`Use ${name}`).waitFor({ state: "detached" });
}

const hasDisk = ({ disk }: AppScene) => disk !== undefined;

export const APP_TROUBLES: readonly Trouble<AppScene>[] = [
  { name: "the app is killed", run: (scene) => killApp(scene).then(scene.restart) },
  { name: "the app quits", run: (scene) => scene.restart() },
  { name: "the app's engine is killed", run: (scene) => killBelow(scene, /opencode-stand-in/) },
  {
    name: "Chromium is killed",
    run: (scene) => killBelow(scene, /--remote-debugging-pipe/).then(scene.restart),
  },
  {
    name: "a page is killed",
    async run({ app, restart }, chance) {
      const { pageId } = chance.pick(await app.control.pages());
      await app.control.crashPage(pageId).catch(() => {}); // a tab may have closed meanwhile
      const { layers } = await app.control.waitForWindow(({ foreign }) => !foreign);
      const showsApp = () =>
        app.control
          .evaluate(layers[0]!.pageId, 'document.querySelector("nav") !== null')
          .catch(() => false);
      await lasting(chance);
      await waitFor("the window's page", showsApp);
      // The driver never uses a page again once it has crashed.
      await restart();
    },
  },
  { name: "the app's disk is full", isPossible: hasDisk, run: whileDiskIsFull },
  {
    name: "the app's disk is full, and the app is killed",
    isPossible: hasDisk,
    async run(scene, chance) {
      await whileDiskIsFull(scene, chance, () => process.kill(scene.app.pid, "SIGKILL"));
      await scene.restart();
    },
  },
  ...Object.entries(SERVICES).map(([service, path]) => ({
    name: `${service} is cut or slow`,
    async run({ app }: AppScene, chance: Chance) {
      app.cloud.changeFaults(`${chance.pick(["drop", "hang", "slow=1000"])},only=${path}`);
      await lasting(chance);
      app.cloud.changeFaults("");
    },
  })),
  {
    name: "the member signs out, and in again",
    async run(scene, chance) {
      const { app } = scene;
      await app.openSettings("Account");
      await app.button("Sign out").click();
      await lasting(chance);
      await app.button("Sign in").click();
      const choice = app.button("Use Example Works");
      await choice.or(app.page.getByText("In use")).first().waitFor();
      if (await choice.isVisible()) await chooseOrganisation(scene, "Example Works");
    },
  },
  {
    name: "the member switches the organisation, and back",
    async run(scene, chance) {
      const { app, clients } = scene;
      // What was published or saved for the other organisation would be missed afterwards.
      const goOn = await clients.rest();
      try {
        await app.openSettings("Account");
        await chooseOrganisation(scene, "Ada Lind");
        await lasting(chance);
        await chooseOrganisation(scene, "Example Works");
      } finally {
        goOn();
      }
    },
  },
];
