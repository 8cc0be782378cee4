// Publishing, withdrawing and moving pages in, in the whole app.
import assert from "node:assert/strict";
import { writeFile } from "node:fs/promises";
import { join } from "node:path";
import { after, test } from "node:test";
import { waitFor } from "desktop-stand-in";
import { bundleOf } from "../../apps/server/src/features/artifacts/move/testing/bundles.ts";
import { MEMBERS, type Member } from "../../stand-ins/cloud/src/members.ts";
import { launchViewerBrowser } from "../../stand-ins/desktop/src/testing/viewer-browser.ts";
import { startApp } from "./start-app.ts";

const app = await startApp();
/**
 * A browser apart from the app's window, in which members open the published links.
 */
const browser = await launchViewerBrowser();
after(() => browser.close());
const [ada, bo] = MEMBERS;

const { activeId } = await app.server<{ activeId: string }>("GET /workspaces");

const put = (name: string, text: string) => writeFile(join(app.project, name), text);
/**
 * Takes the 36 characters of the id from a link in the agent's reply. Without a link, assert.fail
 * throws with the whole reply as its message, so callers always get a string.
 */
const idIn = (text: string) => /\/a\/([\da-f-]{36})/.exec(text)?.[1] ?? assert.fail(text);

/** Opens an artifact's link as a member, in a browser that reaches nothing but the console. */
async function visit(id: string, { sub }: Member = ada) {
  const { origin } = new URL(app.cloud.page);
  // Each visit has a context of its own, and so its own cookies: one member's sign-in never
  // carries over to another's visit.
  const context = await browser.newContext();
  await context.route(
    (url) => url.origin !== origin,
    (route) => route.abort(),
  );
  // The member's token is traded for a sign-in address. Requests made through the context share
  // its cookies with its pages, so after the address has been fetched, the page opens signed in
  // without an authorization header.
  const handoff = await context.request.post(`${origin}/v1/console/handoff`, {
    headers: {
      authorization: `Bearer ${app.cloud.lastingTokenOf(sub)}`,
      "x-brivane-org": app.cloud.organizationId,
    },
    data: { destination: "dashboard" },
  });
  await context.request.get((await handoff.json()).url);
  const page = await context.newPage();
  const response = await page.goto(`${origin}/a/${id}`);
  // The frame is only a locator and looks for nothing until it is used, so it can be returned even
  // when the page is gone and only the status counts.
  return { status: response?.status(), frame: page.frameLocator("iframe") };
}

/** Calls a route with the engine's token alone, as a script of the agent's could. Returns its code. */
async function callAsAgent(route: string, body: object) {
  const { baseUrl, clientToken } = await app.serverInfo();
  const headers = { authorization: `Bearer ${clientToken}` };
  const response = await fetch(`${baseUrl}/app/artifacts/${route}`, {
    method: "POST",
    headers,
    body: JSON.stringify(body),
  });
  // Undefined when the answer carries no code.
  return ((await response.json()) as { code?: string }).code;
}

/**
 * Settles the question that a turn is waiting on, then returns the agent's reply. The turn has to
 * be started with say, which comes back while the question is still open.
 */
async function choose(question: string, choice: "Allow" | "Deny") {
  const card = app.page.getByRole("region", { name: question });
  await card.getByRole("button", { name: choice, exact: true }).click();
  return await app.answer();
}

/**
 * Each import leaves something to look for in the published page: an icon inside the button, the
 * button itself and the chart's bars.
 */
const REPORT = `
import { Sprout } from "lucide-react";
import { Bar, BarChart } from "recharts";
import { Button } from "@/components/ui/button";

export default () => (
  <main>
    <Button><Sprout /> Harvest</Button>
    <BarChart width={200} height={100} data={[{ kg: 2 }, { kg: 5 }]}><Bar dataKey="kg" /></BarChart>
  </main>
);`;

test("the agent publishes a component; the member edits it, publishes it again and withdraws it", async () => {
  await put("report.jsx", REPORT);
  await app.newChat();
  const said = await app.ask("publish report.jsx");
  assert.match(said, /Everyone in the organisation "Example Works" can open it/);
  const id = idIn(said);
  assert.ok(app.cloud.requests.some(({ body }) => body.includes("/a/lib/v2/data.md")));

  const { frame } = await visit(id);
  await frame.getByRole("button", { name: "Harvest" }).locator("svg").waitFor();
  // Index 1 is the second bar, so both rows of the data have been drawn.
  await frame.locator(".recharts-bar-rectangle").nth(1).waitFor();

  await app.button("Show side panel").click();
  await app.button("Files").click();
  await app.page.getByRole("navigation", { name: "Files" }).getByText("report.jsx").click();
  const row = app.page.getByRole("region", { name: "Publishing" });
  await row.getByText("Published, version 1").waitFor();
  // Only the file on disk changes here. The row has to notice that by itself before it offers to
  // publish again.
  await put("report.jsx", "export default () => <h1>Sold out</h1>;");
  await row.getByText("Changed since").waitFor();
  await app.button("Publish again").click();
  await row.getByText("Published, version 2").waitFor();
  // The same id is visited as before: publishing again replaces what the link shows and doesn't
  // make a new link.
  await (await visit(id)).frame.getByText("Sold out").waitFor();

  await row.getByRole("button", { name: "Withdraw…" }).click();
  await app.button("Withdraw").click();
  await row.getByText("Not published").waitFor();
  // HTTP 410 means gone, as opposed to 404 for something not found.
  assert.equal((await visit(id)).status, 410);
});

test("the data guide's sign-up page keeps two members' entries, so withdrawing it asks first", async () => {
  const guide = await (await fetch(`${app.cloud.page}a/lib/v2/data.md`)).text();
  // Cuts the sample page out of the guide's Markdown. The s flag lets the dot cross line ends, and
  // the lazy match stops before the first line that begins with the closing fence, which is left
  // out.
  await put("signup.html", /<!doctype html>.*?(?=^```)/ms.exec(guide)?.[0] ?? "");
  await app.newChat();
  const id = idIn(await app.ask("publish signup.html"));
  for (const member of [ada, bo]) {
    const { frame } = await visit(id, member);
    // The entry contains markup on purpose. The text with its literal <b> can only be found below
    // if the page shows it as typed and doesn't render it.
    await frame.getByRole("textbox").fill("<b>Pie");
    await frame.getByRole("button", { name: "Sign up" }).click();
    await frame.getByText(`${member.name}: <b>Pie`).waitFor();
  }
  // Both members' entries exist by now, so a call with the engine's token alone is turned down
  // until the member approves.
  assert.equal(await callAsAgent("withdraw", { id }), "withdraw_needs_approval");

  const question = "Withdraw this page and delete its records?";
  await app.say("withdraw signup.html");
  await choose(question, "Deny");
  // Index 1 is the second entry: after Deny the page still opens and has kept both records.
  await (await visit(id)).frame.getByRole("listitem").nth(1).waitFor();
  await app.say("withdraw signup.html");
  assert.match(await choose(question, "Allow"), /withdrew/);
  assert.equal((await visit(id)).status, 410);
});

test("a cloud that doesn't answer is told in the member's words, and the next publish works", async () => {
  await put("note.html", "<p>Note");
  await app.newChat();
  // The fault is confined to the artifact routes, so the rest of the cloud keeps answering while
  // the publish fails.
  app.cloud.changeFaults("drop,only=/v1/artifacts");
  assert.match(await app.ask("publish note.html"), /couldn't publish.*not responding/);
  await app.conversation().getByText("Your organisation's server doesn't answer.").waitFor();
  app.cloud.changeFaults("");
  assert.match(await app.ask("publish note.html"), /version 1/);
});

test("under the policy 'ask' the member approves each publish of the agent's", async (t) => {
  // Changes what the cloud says and waits until the engine's configuration agrees. The focus event
  // is sent again on every poll, so that the app has a fresh occasion to pick up the policy.
  const setPolicy = (policy: string, faults: string) => {
    app.cloud.changeFaults(faults);
    return waitFor(`the engine to have the policy ${policy}`, async () => {
      await app.page.evaluate("dispatchEvent(new Event('focus'))");
      const config = await app.server<{ permission: { publish: string } }>(
        `GET /workspace/${activeId}/opencode/config`,
      );
      return config.permission.publish === policy;
    });
  };
  await setPolicy("ask", "publish-ask");
  // Registered before the assertions, so the policy is put back even when one of them fails. The
  // next test publishes in the same app and answers no such question.
  t.after(() => setPolicy("allow", ""));
  await put("menu.html", "<p>Menu");
  const page = { path: join(app.project, "menu.html") };

  await app.newChat();
  await app.say("publish menu.html");
  // The member's question is open at this point. The engine's token can neither grant the approval
  // itself nor publish ahead of it.
  assert.equal(await callAsAgent("approvals", { permission: "publish", ...page }), "forbidden");
  assert.equal(await callAsAgent("publish", page), "publish_not_approved");
  assert.match(await choose("Publish this page?", "Allow"), /version 1/);
  // One approval covers one publish: the same page is refused again straight after it went
  // through.
  assert.equal(await callAsAgent("publish", page), "publish_not_approved");
});

/**
 * The page lists whatever its books collection holds and has no titles in its own markup, so
 * titles that show up after the move prove that the records came along.
 */
const BUNDLE = bundleOf({
  "pages/p1/page.json": { title: "Reading list" },
  "pages/p1/files/index.html": `<!doctype html><head></head><ul></ul><script>
    claude.use("db").then((db) => db.collection("books").get()).then(({ docs }) => {
      for (const doc of docs) document.querySelector("ul").appendChild(document.createElement("li")).textContent = doc.data().title;
    });</script>`,
  "pages/p1/db/books/b1.json": { title: "Compost" },
  "pages/p1/db/books/b2.json": { title: "Pruning" },
  "skills/weeding/SKILL.md": "---\nname: weeding\ndescription: How to weed\n---\nPull.\n",
});

test("a bundle's page and skill move in, and moving it again makes no record twice", async () => {
  await app.button("Settings").click();
  await app.button("Move in").click();
  const file = { name: "bundle.zip", mimeType: "application/zip", buffer: BUNDLE };
  await app.page.getByLabel("Bundle").setInputFiles(file);
  await app.button("Move").click();
  await app.page.getByText("version 1. Records: 2 new, 0 there already.").waitFor();
  await app.page.getByText("Added to your skills.").waitFor();
  assert.ok((await app.invoke("listLocalSkills")).some(({ name }) => name === "weeding"));

  // The page has been moved once already, so it is ticked by hand to be moved again. Its version
  // then rises to 2, while the two books are recognised and counted as there already.
  await app.page.getByRole("checkbox", { name: "Move Reading list" }).check();
  await app.button("Move").click();
  await app.page.getByText("version 2. Records: 0 new, 2 there already.").waitFor();

  const listed = await app.server<{ items: { path: string; artifactId: string }[] }>(
    `GET /workspace/${activeId}/artifacts`,
  );
  const { artifactId = "" } = listed.items.find(({ path }) => path === "Reading list") ?? {};
  const books = (await visit(artifactId)).frame.getByRole("listitem");
  // allInnerTexts doesn't wait for anything. The page appends its items in one loop without a
  // pause, so once the first is there, so are the others.
  await books.first().waitFor();
  // A record made twice would show up as a third item.
  assert.deepEqual(await books.allInnerTexts(), ["Compost", "Pruning"]);
});
