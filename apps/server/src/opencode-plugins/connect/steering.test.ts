/*
 * Asks a real HTTP server on the loopback address for the steering texts, through the same
 * environment variables that the plugin reads. Both routes get one shared `response`, so a test
 * passes only the field that it is about, and the other route's reader finds nothing. `steeringBy`
 * sets it before it asks, which works because the tests run one after another.
 */
import assert from "node:assert/strict";
import { once } from "node:events";
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { after, test } from "node:test";
import { PROMPT_SECTIONS } from "../../agent/prompts/section-texts.ts";
import { readSteering } from "./steering.ts";

/** What the server responds with to both routes; it stays silent without it. */
let response: object | undefined;
const server = createServer((_request, out) => response && out.end(JSON.stringify(response)));
await once(server.listen(0, "127.0.0.1"), "listening");
// Requests that were left without a response are still open, and `close` alone would wait for
// them.
after(() => server.close().closeAllConnections());
process.env.OMBRELAY_SERVER_URL = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
process.env.OMBRELAY_SERVER_TOKEN = "T";

function steeringBy(given: object | undefined) {
  response = given;
  const turn = { directory: "/site", provider: "p", model: "m" };
  // The silent case has to sit out the whole wait, so it gets 50 ms. The others get a minute, so
  // that a slow machine doesn't turn a response into a timeout.
  return readSteering(turn, { waitMs: given ? 60_000 : 50 });
}

// Only `false` rules the current model out, so null still counts as usable. The last row is the
// silent server.
for (const [cloudHealth, section] of [
  [{ usable: true, usableByCurrentModel: null }, "cloud-connection"],
  [{ usable: true, usableByCurrentModel: false }, "extension-discovery"],
  [{ phase: "engine_disabled" }, "connect-disabled"],
  [{ phase: "missing_desired", desired: { present: false } }, "connect-sign-in"],
  [{ phase: "engine_needs_auth" }, "connect-sign-in"],
  [{ phase: "engine_unreachable" }, "extension-discovery"],
  [undefined, "extension-discovery"],
] as const) {
  test(`the health ${JSON.stringify(cloudHealth)} routes the agent by ${section}`, async () => {
    const discovery = PROMPT_SECTIONS["extension-discovery"].trim();
    const { routing } = await steeringBy(cloudHealth && { cloudHealth });
    assert.equal(routing?.body, PROMPT_SECTIONS[section].replace("{{discovery}}", discovery));
  });
}

test("the agent is told which connectors it has to do without, in the same words at each try", async () => {
  async function told(mail: string) {
    const states = { notes: "connected", mail, crm: "needs_auth", off: "disabled" };
    const servers = Object.entries({ ...states, "brivane-cloud": "failed" }).map(
      ([name, status]) => ({ name, status }),
    );
    const cloudHealth = { engineInspection: { checked: true, servers } };
    return (await steeringBy({ cloudHealth })).missingConnectors;
  }
  const missing = await told("connecting");
  // The colon right before mail and the full stop right after crm prove that notes, off and
  // brivane-cloud aren't listed.
  assert.match(missing ?? "", /: mail \(couldn't be .*\), crm \(needs the member's sign-in\)\./);
  assert.equal(await told("failed"), missing);
  const connected = { engineInspection: { servers: [{ name: "notes", status: "connected" }] } };
  assert.equal((await steeringBy({ cloudHealth: connected })).missingConnectors, undefined);
});

test("10,000 skills don't fill the model's context", async () => {
  // One skill is 339 characters. After the 19 of the opening line, the last one that starts within
  // 150,000 is at 149,857, so 442 skills are kept.
  const skill = `  <skill>\n    <name>${"x".repeat(300)}</name>\n  </skill>\n`;
  const instruction = `<available_skills>\n${skill.repeat(10_000)}</available_skills>`;
  const { connectSkills = "" } = await steeringBy({ instruction });
  assert.ok(connectSkills.length < 200_000);
  assert.match(connectSkills, /<\/skill>\n<\/available_skills>\n.*search_capabilities/);
});

test("a first skill that alone is too long is left out, and the rules before it stay", async () => {
  const skill = `  <skill>\n    <location>${"x".repeat(200_000)}</location>\n  </skill>\n`;
  // The only skill starts at character 30, so the cut there keeps the rules and the opening tag.
  const instruction = `The rules.\n<available_skills>\n${skill}</available_skills>`;
  const { connectSkills = "" } = await steeringBy({ instruction });
  assert.match(connectSkills, /The rules\.\n<available_skills>\n<\/available_skills>/);
});
