// Cuts and slows the cloud's services, one at a time. The update feed is missing, since only an
// installed app asks it.
import { setTimeout as pause } from "node:timers/promises";
import type { Chance } from "../chance.ts";
import { MEMBER_WORD } from "../secrets.ts";
import type { Trouble } from "../subject.ts";
import { lasting } from "../troubles.ts";
import type { AppScene } from "./scene.ts";

const CALL_LIMIT_MS = 45_000;
const LOOK_EVERY_MS = 100;

type Service = {
  name: string;
  /** How its paths begin. */
  paths: string[];
  /** Makes the app call it, where the clients' own work doesn't do that often. */
  use?(scene: AppScene): Promise<unknown>;
};

const SERVICES: Service[] = [
  { name: "the model API", paths: ["/v1/chat", "/v1/models"] },
  { name: "the sign-in", paths: ["/oauth", "/.well-known"] },
  {
    name: "the account API",
    paths: ["/v1/me/memberships", "/v1/bug-reports"],
    use: ({ app }) =>
      Promise.all([
        app.callBridge("brivaneAuth.memberships", { force: true }),
        app.callBridge("brivaneAuth.bugReport", { kind: "bug", text: MEMBER_WORD }),
      ]),
  },
  {
    name: "the platform API",
    paths: ["artifacts", "mcp", "console", "me/desktop-config", "resources"].map(
      (start) => `/v1/${start}`,
    ),
  },
  {
    name: "the rail",
    paths: ["/api/vantor/mcp"],
    use: ({ agent }) => agent.work(`ask the organisation for ${MEMBER_WORD} then use tickets.list`),
  },
  { name: "the web console", paths: ["/a/", "/auth"], use: openPublishedPage },
  { name: "the telemetry relay", paths: ["/v1/telemetry"] },
  { name: "the usage API", paths: ["/v1/usage"] },
  { name: "the whole cloud", paths: ["/"] },
];

async function openPublishedPage({ app }: AppScene) {
  const examples = await (await fetch(`${app.cloud.page}examples`)).text();
  const [link] = /http:[^<\s]+\/a\/[\w-]+/.exec(examples)!;
  // A page that is open already is only shown again, unless its address differs.
  await app.page.evaluate(`void window.open("${link}?at=${Date.now()}")`);
}

async function disturb({ paths, use }: Service, scene: AppScene, chance: Chance) {
  const { cloud } = scene.app;
  const unmet: string[] = [];
  try {
    for (const fault of ["slow=1000", chance.pick(["drop", "hang"])]) {
      cloud.changeFaults(`${fault},only=${paths.join("|")}`);
      use?.(scene).catch(() => {}); // it may well fail, or hang
      const end = Date.now() + CALL_LIMIT_MS;
      while (cloud.callsMetByFaults() === 0 && Date.now() < end) await pause(LOOK_EVERY_MS);
      if (cloud.callsMetByFaults() === 0) unmet.push(`no call met the fault ${fault}`);
      await lasting(chance);
    }
  } finally {
    cloud.changeFaults("");
  }
  return unmet;
}

export const SERVICE_TROUBLES = SERVICES.map(
  (service): Trouble<AppScene> => ({
    name: `${service.name} is slow, then cut`,
    run: (scene, chance) => disturb(service, scene, chance),
  }),
);
