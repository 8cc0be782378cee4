/*
 * Runs a publishing server for each test and drives it through the routes that the window, the
 * host and the agent use, beside a cloud whose answers the test sets. A test writes files into a
 * project, publishes or withdraws them, and checks the answer, the badge, the list and what the
 * cloud received. State builds up within a test: publishing the same path again makes a new
 * version, so the order of the calls is part of what is checked. Between them the tests pin down
 * which record a page continues after renames and changes of organisation or member, what may be
 * uploaded, and when the agent needs an approval.
 */
import assert from "node:assert/strict";
import { execFileSync } from "node:child_process";
import { chmod, link, rename, rm, symlink, truncate, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { test } from "node:test";
import { silenceDrive } from "@ombrelay/foundation/testing/silent-drive";
import { MIB } from "@ombrelay/foundation/values/amounts";
import { contentState } from "../core/artifacts/content-state.ts";
import { getArtifactsPort, setArtifactsPort } from "../core/desktop-slots/artifacts-port.ts";
import { publishedFieldsByPath } from "../core/state/published-artifacts.ts";
import { openRuntimeSqliteDatabase, runtimeDbPath } from "../core/state/runtime-database.ts";
import type { Answered } from "../testing/running-server.ts";
import { runPublishingServer } from "./testing/publishing-server.ts";

/**
 * Holds for the tests that need symbolic links, a named pipe or directory renames to behave as on
 * POSIX systems; on Windows they are skipped instead of failing.
 */
const posixOnly = { skip: process.platform === "win32" };
/**
 * The entity is there on purpose: the title has to come back decoded, as "Plan & budget", while
 * the uploaded bytes keep "&amp;".
 */
const PAGE = "<title>Plan &amp; budget</title><p>Hello";
/**
 * A page with this link can't go up byte for byte, because the link is replaced by a path under
 * /a/lib. That makes it useful both for checking the replacement and for forcing a page to be
 * rewritten.
 */
const FONT = '<link rel="stylesheet" href="https://fonts.googleapis.com/css2?family=Inter">';

/**
 * Joins status and code, so that one string checks both: a refusal reads "404 artifact_not_found".
 * A success carries no code, and the trim then leaves just "200".
 */
const outcome = ({ status, body }: Answered) => `${status} ${body["code"] ?? ""}`.trim();
const offering = (json: object) => ({ status: 200, json: { available: true, ...json } });
const textOf = (upload: unknown) =>
  Buffer.from((upload as { contentBase64: string }).contentBase64, "base64").toString();

// The caller is the agent unless a call says otherwise, and that matters for the fields a request
// may claim: see move and via below.
test("a page is published, shows its edits, gets a new version and is withdrawn", async (t) => {
  const { cloud, write, publish, badge, listed, withdraw, at } = await runPublishingServer(t);
  await write({ "docs/plan.html": PAGE });
  assert.deepEqual(await badge("docs/plan.html"), { available: false });

  cloud.publishedAlso = { dataRules: [{ collection: "votes", rule: "own", one: true, seeded: 1 }] };
  const { status, body } = await publish("docs/plan.html", { sessionId: "chat", move: true });
  // What is left after taking out title, path and notes must be exactly what the badge later
  // reports as published, so a field added to the publish answer has to appear in the badge too.
  const { title, path, notes, ...published } = body;
  assert.deepEqual([status, title, path], [201, "Plan & budget", "docs/plan.html"]);
  assert.deepEqual(notes, ["Data rules: votes own (one each).", "Seeded 1 record in votes."]);
  // The request asked for move, but the first upload carries false. The second publish, made as
  // the window for a page that already exists, passes true on.
  assert.deepEqual([textOf(cloud.uploads[0]), cloud.uploads[0]?.move], [PAGE, false]);
  const live = { available: true, policy: "allow", published };
  assert.deepEqual(await badge("docs/plan.html"), { ...live, changedSincePublish: false });

  // One added character is enough for the badge to differ from the published version; the
  // published fields themselves stay as they were until the next publish.
  await write({ "docs/plan.html": `${PAGE}!` });
  assert.deepEqual(await badge("docs/plan.html"), { ...live, changedSincePublish: true });
  cloud.publishedAlso = { pageData: "off" };
  const again = await publish("docs/plan.html", { as: "window", move: true });
  assert.match(String(again.body["notes"]), /no records were seeded.*it isn't kept/);
  assert.deepEqual(
    [again.body["id"], again.body["version"], cloud.uploads[1]?.move],
    [body["id"], 2, true],
  );
  // The second publish named no session, so lastSessionId still being "chat" shows that a publish
  // without one doesn't erase the last known session.
  assert.partialDeepStrictEqual(await listed(), [
    { title, count: 1, lastSessionId: "chat", published: true, version: 2 },
  ]);

  // The file is deleted first, because a page must remain withdrawable by its path once nothing is
  // left on disk. The request claims via "member", yet the cloud hears "agent": the value follows
  // who calls, not what the body says.
  await rm(at("docs/plan.html"));
  assert.equal(outcome(await withdraw({ path: at("docs/plan.html"), via: "member" })), "200");
  assert.deepEqual(cloud.withdrawals, [{ id: body["id"], via: "agent" }]);
  assert.partialDeepStrictEqual(await listed(), [{ published: false, exists: false }]);
  assert.equal(outcome(await withdraw({ path: at("docs/plan.html") })), "404 artifact_not_found");
});

test(
  "a record follows its file, belongs to one organisation, and goes with its project",
  posixOnly,
  async (t) => {
    const { cloud, write, publish, badge, ask, at, config, site } = await runPublishingServer(t);
    await write({ "old/p.html": PAGE });
    const { id } = (await publish("old/p.html")).body;
    // The old directory name is left as a link to the new one, so both paths still reach the file.
    // The record must move to new/p.html with the same id and version 2, and must not also stay
    // under old/p.html.
    await rename(at("old"), at("new"));
    await symlink(at("new"), at("old"));
    assert.partialDeepStrictEqual((await publish("new/p.html")).body, {
      id,
      version: 2,
      path: "new/p.html",
    });
    assert.deepEqual([...(await publishedFieldsByPath(config, site)).keys()], ["new/p.html"]);

    const bind = (brivaneOrgId: string) =>
      ask("PATCH /app/config", { as: "window", body: { ombrelay: { brivaneOrgId } } });
    // Another organisation sees no publication at all, but the record is only hidden: after the
    // next bind the same id is back. Since the cloud has forgotten the page by then, it is
    // reported as withdrawn and not as never published.
    await bind("another");
    assert.equal((await badge("new/p.html"))["published"], null);
    await bind("");
    cloud.artifacts.clear();
    assert.partialDeepStrictEqual(await badge("new/p.html"), {
      published: { id },
      withdrawn: true,
    });

    // Removing the project takes its pages out of this listing. Their links aren't lost by it, as
    // the test that opens a removed project again shows.
    await ask(`DELETE /workspaces/${config.workspaces[0]?.id}`, { as: "host" });
    assert.equal((await publishedFieldsByPath(config, site)).size, 0);
  },
);

test("what is renamed in the app keeps its link, and what comes to its old path gets its own", async (t) => {
  const { write, publish, badge, listed, withdraw, at, config, ...panel } =
    await runPublishingServer(t);
  await write({ "a.html": PAGE, "docs/index.html": PAGE });
  // This is no mere lookup: it publishes the page and so raises its version. An id that comes back
  // unchanged means that the publish continued the existing page.
  const idOf = async (path: string) => (await publish(path)).body["id"];
  // A folder and the index page inside it are two separate publications, each with its own id. The
  // awaits run in order, so ids[1] belongs to the folder and ids[2] to its page.
  const ids = [await idOf("a.html"), await idOf("docs"), await idOf("docs/index.html")];

  // The update has no WHERE, so all three rows lose both values, and the renames below have to
  // find their records without them.
  const { sqlite } = await openRuntimeSqliteDatabase(runtimeDbPath(config));
  // As an older version records a publish.
  sqlite.exec("UPDATE published_artifacts SET key_path = NULL, member_id = NULL");

  // The file is moved on disk and then reported, while the folder is renamed through the panel and
  // reported as well. The folder's rename must also carry the record of the page inside it, hence
  // papers/index.html in the expected paths.
  await rename(at("a.html"), at("b.html"));
  await panel.noteRename("a.html", "b.html");
  await panel.renameInPanel("docs", "papers");
  await panel.noteRename("docs", "papers");
  const paths = ["b.html", "papers", "papers/index.html"];
  const items = Object.fromEntries((await listed()).map((item) => [item["path"], item]));
  // Here "at" is the position in the list and hides the helper of the same name, so ids[at] pairs
  // a new path with the id that its old path got.
  for (const [at, path] of paths.entries()) {
    const { artifactId, exists } = items[path] ?? {};
    assert.deepEqual([artifactId, exists], [ids[at], true], path);
  }
  // Three paths in all means that no record was left behind under a.html or docs.
  assert.equal(Object.keys(items).length, paths.length);
  assert.partialDeepStrictEqual(await badge("b.html"), { published: { id: ids[0] } });
  assert.equal((await badge("b.html"))["withdrawn"], undefined);
  assert.deepEqual([await idOf("b.html"), await idOf("papers"), await idOf(paths[2] ?? "")], ids);

  // Each new page at the old path is another one, also after it was renamed itself.
  for (const next of ["c.html", "d.html"]) {
    // Every round puts a new file where a published one used to be. It must not inherit that
    // page's badge, nor be able to withdraw it; the refusal names b.html, where the older page is
    // now known. Its own first publish gives it a new id, and the second one keeps that id.
    await write({ "a.html": PAGE });
    assert.equal((await badge("a.html"))["published"], null);
    const refused = await withdraw({ path: at("a.html") });
    assert.equal(outcome(refused), "404 artifact_not_found");
    assert.match(String(refused.body["message"]), /still online, .* knows it by: .*\bb\.html/);
    const id = await idOf("a.html");
    assert.ok(!ids.includes(id));
    assert.equal(await idOf("a.html"), id);
    // Kept for the next round, whose page must differ from this one too. After both rounds ids[3]
    // belongs to c.html and ids[4] to d.html.
    ids.push(id);
    await panel.renameInPanel("a.html", next);
  }
  for (const [path, id] of [
    ["b.html", ids[0]],
    ["papers", ids[1]],
    ["d.html", ids[4]],
  ] as const) {
    assert.equal((await withdraw({ path: at(path) })).body["id"], id);
  }
});

test("every page keeps its link when its project is removed and opened again", async (t) => {
  const { write, publish, renameInPanel, ask, config, site } = await runPublishingServer(t);
  await write({ "a.html": PAGE, "same.html": PAGE });
  const idOf = async (path: string) => (await publish(path)).body["id"];
  const ids = [await idOf("a.html"), await idOf("same.html")];
  // The rename comes before the removal, so what is restored with the project must include the
  // current path. The new a.html is published first below: if the old path had been restored
  // instead, it would take over the id that b.html should keep.
  await renameInPanel("a.html", "b.html");
  await ask(`DELETE /workspaces/${config.workspaces[0]?.id}`, { as: "host" });
  await ask("POST /workspaces/local", { as: "host", body: { folderPath: site } });
  await write({ "a.html": "<p>Another" });
  assert.ok(!ids.includes(await idOf("a.html")));
  assert.deepEqual([await idOf("b.html"), await idOf("same.html")], ids);
});

test("an agent that puts a withdrawn page online again is told to say so", async (t) => {
  const { cloud, write, publish, withdraw, at } = await runPublishingServer(t);
  await write({ "menu.html": PAGE });
  // Each call publishes once more and returns that publish's notes, so two calls in a row check
  // that a note is given once and not repeated.
  const notesOf = async (as?: "window") => (await publish("menu.html", { as })).body["notes"];
  assert.deepEqual([await notesOf(), await notesOf()], [undefined, undefined]);
  await withdraw({ path: at("menu.html") });
  assert.match(String(await notesOf()), /had been withdrawn before, .* at a new link/);
  assert.equal(await notesOf(), undefined);
  // The server had no part in this withdrawal, so it can only learn of it from the cloud at the
  // next publish. The former link is then gone, which is why the note may not say that it is still
  // online.
  cloud.artifacts.clear(); // withdrawn in the console
  const again = String(await notesOf());
  assert.match(again, /had been withdrawn before/);
  assert.doesNotMatch(again, /Still online/);
  await withdraw({ path: at("menu.html") });
  // The note is there for an agent to pass on; the window, publishing the same page after a
  // withdrawal, gets none.
  assert.equal(await notesOf("window"), undefined);
});

test("a first publish names the page that colleagues still have in place of a new version", async (t) => {
  const { cloud, ask, write, publish, at } = await runPublishingServer(t);
  const lunch = "<title>Lunch</title>";
  await write({ "docs/index.html": PAGE, "lunch.html": lunch, "other.html": lunch });
  const linkOf = async (path: string) => String((await publish(path)).body["link"]);
  // String() turns missing notes into the text "undefined", which is what the comparisons below
  // look for. Calling this publishes, so the second call for a path is already a new version.
  const notesOf = async (path: string) => String((await publish(path)).body["notes"]);

  // The folder is online first, and then a page inside it gets a link of its own. That first
  // publish names the folder's link, because people who have it go on seeing the folder's copy.
  // The next version says nothing more, and a page deeper down is treated alike.
  const folderLink = await linkOf("docs");
  assert.ok((await notesOf("docs/index.html")).includes(`docs at ${folderLink}.`));
  assert.equal(await notesOf("docs/index.html"), "undefined");
  await write({ "docs/menu/today.html": PAGE });
  assert.ok((await notesOf("docs/menu/today.html")).includes(`docs at ${folderLink}.`));

  // The same overlap the other way round: the page was published first and the folder that
  // contains it follows.
  await write({ "site/index.html": PAGE });
  const pageLink = await linkOf("site/index.html");
  assert.ok((await notesOf("site")).includes(`site/index.html at ${pageLink}.`));
  assert.equal(await notesOf("site"), "undefined");

  // The content of other.html is the same as that of lunch.html, but lunch.html is still in place,
  // so it counts as a copy and gets no note. Once lunch.html has been renamed on disk, unreported,
  // friday.html is taken for its successor and hears of the old link. The differing tea.html does
  // not.
  const link = await linkOf("lunch.html");
  assert.equal(await notesOf("other.html"), "undefined");
  await rename(at("lunch.html"), at("friday.html"));
  assert.ok((await notesOf("friday.html")).includes(`online at ${link}, from lunch.html,`));
  await write({ "tea.html": "<title>Tea</title>" });
  assert.equal(await notesOf("tea.html"), "undefined");

  await write({ "index.html": PAGE });
  assert.ok((await notesOf(".")).includes(`site/index.html at ${pageLink}`));
  assert.equal(await notesOf("."), "undefined");

  // The page starts afresh in the new organisation, so this counts as a first publish and names
  // the link left in the former one. The cloud's artifacts are cleared beforehand, so the note
  // can't depend on finding the old page there.
  await ask("PATCH /app/config", { as: "window", body: { ombrelay: { brivaneOrgId: "other" } } });
  cloud.artifacts.clear();
  assert.match(await notesOf("tea.html"), /tea\.html at .* \(in another organisation/);
  assert.equal(await notesOf("tea.html"), "undefined");
});

test("who can't withdraw or read a page from here is told where it is still published", async (t) => {
  const { cloud, ask, write, publish, withdraw, at } = await runPublishingServer(t);
  const refusalOf = async (path: string) => (await withdraw({ path: at(path) })).body["message"];
  await write({ "holiday.html": PAGE, "menu.html": PAGE });
  await publish("holiday.html");
  const { id } = (await publish("menu.html")).body;
  // Renamed outside the app, so the record still says holiday.html. The withdrawal by the new path
  // is refused, but the message gives the path by which it would work.
  await rename(at("holiday.html"), at("summer.html"));
  assert.match(
    String(await refusalOf("summer.html")),
    / still online, .* knows it by: holiday\.html\.$/,
  );

  await ask("PATCH /app/config", { as: "window", body: { ombrelay: { brivaneOrgId: "other" } } });
  cloud.artifacts.clear();
  assert.match(String(await refusalOf("menu.html")), /published in another organisation/);
  const unknown = async () => ({ status: 404, json: null });
  // The other functions of the port are kept and only withdraw is replaced, to answer that the
  // cloud doesn't know the id. A withdrawal by id must then explain itself by the organisation
  // just as one by path does.
  setArtifactsPort(Object.assign({}, getArtifactsPort(), { withdraw: unknown }));
  assert.match(
    String((await withdraw({ id })).body["message"]),
    /published in another organisation/,
  );
  cloud.artifact = { status: 404, json: { error: "artifact_not_found" } };
  const unread = async () =>
    String((await ask("POST /app/artifacts/read", { body: { link: `/a/${id}` } })).body["message"]);
  assert.match(await unread(), /the member's own, published in another organisation/);
  // With another member signed in, the answer may no longer call the page the member's own, and a
  // withdrawal by path finds nothing.
  cloud.member = "ben";
  assert.match(await unread(), /you are not in\.$/);
  assert.match(String(await refusalOf("menu.html")), /nothing to withdraw\.$/);
});

test("who shares the computer with the page's publisher is told that it stays online as it was", async (t) => {
  const { cloud, write, publish, withdraw, at } = await runPublishingServer(t);
  await write({ "prices.html": PAGE });
  const { link } = (await publish("prices.html")).body;
  // The member changes while files and records stay on the same computer. Ben can't withdraw Ada's
  // page, and his publish creates one of his own, so he is told once that hers stays online.
  cloud.member = "ben";
  const refusal = (await withdraw({ path: at("prices.html") })).body["message"];
  assert.ok(String(refusal).includes(`has published it at ${link}.`));
  const notesOf = async () => String((await publish("prices.html")).body["notes"]);
  assert.ok((await notesOf()).includes(`prices.html at ${link} (published by another member`));
  assert.equal(await notesOf(), "undefined");
});

test("whoever publishes a folder hears which pages' data rules the cloud didn't take", async (t) => {
  const { cloud, write, publish } = await runPublishingServer(t);
  const block = (rules: object) =>
    `<script type="application/json" id="brivane-data">${JSON.stringify(rules)}</script>`;
  await write({
    "duty/index.html": block({ swaps: "own" }),
    "duty/wishes.html": block({ swaps: "own", wishes: "private" }),
  });
  // Both pages state a rule for swaps, but wishes.html alone states one for wishes. As the cloud
  // confirms only swaps, the note names that page and that collection. It is the second note,
  // hence notes[1].
  cloud.publishedAlso = { dataRules: [{ collection: "swaps", rule: "own" }] };
  const notes = (await publish("duty")).body["notes"] as string[];
  assert.match(notes[1] ?? "", /^The rules that wishes\.html states for wishes don't hold/);
  cloud.publishedAlso = { dataRules: ["swaps", "wishes"].map((collection) => ({ collection })) };
  assert.doesNotMatch(String((await publish("duty")).body["notes"]), /don't hold/);
  // With page data switched off no rule holds at all, so naming single pages would mislead, and
  // that note is left out.
  cloud.publishedAlso = { pageData: "off" };
  assert.doesNotMatch(String((await publish("duty")).body["notes"]), /don't hold/);
});

test("when a page's folder becomes a project, its former link is told and can be withdrawn by its path", async (t) => {
  const { ask, write, publish, withdraw, at } = await runPublishingServer(t);
  await write({ "club/menu.html": PAGE });
  const path = at("club/menu.html");
  const folder = (await publish("club")).body;
  const { id: before, link } = (await publish("club/menu.html")).body;
  // The folder now belongs to two projects, one inside the other, and the same file has a
  // different path in each. Publishing it from the inner one gives a new id, and the note names
  // the older page by its path in the outer project.
  await ask("POST /workspaces/local", { as: "host", body: { folderPath: at("club") } });
  const { id: after, notes } = (await publish("club/menu.html")).body;
  assert.notEqual(after, before);
  assert.ok(String(notes).includes(`club/menu.html at ${link}`));
  assert.ok(String((await publish("club")).body["notes"]).includes(`club at ${folder["link"]}`));
  assert.equal((await publish("club/menu.html")).body["notes"], undefined);
  // One path on disk leads to two pages. The first withdrawal takes the newer, the second the
  // former one, and only then is there nothing left to find.
  for (const id of [after, before]) assert.equal((await withdraw({ path })).body["id"], id);
  assert.equal(outcome(await withdraw({ path })), "404 artifact_not_found");
});

test("a file put in a published one's place continues its page, and no link is lost", async (t) => {
  const { write, publish, badge, listed, renameInPanel, at } = await runPublishingServer(t);
  await write({ "old.html": PAGE, "new.html": `${PAGE}!`, "draft.html": PAGE });
  const [old, next] = [(await publish("old.html")).body, (await publish("new.html")).body];
  // The first round moves in a file that was never published, the second one that has a page of
  // its own. In both cases the page at old.html keeps its id, since the path's link is the one
  // people have.
  for (const path of ["draft.html", "new.html"]) {
    await rm(at("old.html"));
    await renameInPanel(path, "old.html");
    assert.partialDeepStrictEqual(await badge("old.html"), { published: { id: old["id"] } });
  }
  // The page of new.html lost its file to old.html but must still be listed, or nobody could
  // withdraw it. Sorting takes the order of the list out of the comparison.
  const live = (await listed()).map(({ artifactId }) => artifactId);
  assert.deepEqual(live.toSorted(), [old["id"], next["id"]].toSorted());
});

test("a page stays that of its organisation, and of one of two colleagues on a computer", async (t) => {
  const { cloud, write, publish, badge, listed, ask, renameInPanel } = await runPublishingServer(t);
  const bind = (brivaneOrgId: string) =>
    ask("PATCH /app/config", { as: "window", body: { ombrelay: { brivaneOrgId } } });
  await write({ "p.html": PAGE });
  const { id } = (await publish("p.html")).body;
  await bind("another");
  // The rename happens while another organisation is chosen, where the page has no badge. It must
  // still move the record of the first one, or q.html would have lost its link after switching
  // back.
  await renameInPanel("p.html", "q.html");
  assert.equal((await badge("q.html"))["published"], null);
  await bind("");
  assert.partialDeepStrictEqual(await badge("q.html"), { published: { id } });

  cloud.member = "ben";
  assert.deepEqual(await badge("q.html"), {
    available: true,
    policy: "allow",
    published: null,
    changedSincePublish: false,
  });
  assert.ok((await listed()).every(({ published }) => !published));
  // Ben's publish makes a separate page and leaves Ada's untouched: hers goes on to version 2
  // afterwards, not 3.
  assert.notEqual((await publish("q.html")).body["id"], id);
  cloud.member = "ada";
  assert.partialDeepStrictEqual((await publish("q.html")).body, { id, version: 2 });
});

test("what mustn't go up is refused with a code, and nothing is sent", posixOnly, async (t) => {
  const { cloud, write, publish, at, folder } = await runPublishingServer(t);
  // In Latin-1 the letters å and ö are single bytes that aren't valid UTF-8. The page with the
  // font link has to be rewritten and is refused; the plain one goes up byte for byte, with its
  // title still read correctly.
  const inLatin1 = (text: string) => Buffer.from(text, "latin1");
  await write({
    "empty.html": "",
    "huge.html": "",
    "twin.html": PAGE,
    "notes.txt": "x",
    "local.jsx": 'import secret from "./notes.txt"; export default () => <p>{secret}</p>;',
    "unsafe.html":
      "<script>brivane.data.list('a').then((r) => { list.innerHTML = r[0].name; })</script>",
    "fonts.html": inLatin1(`${FONT}<p>Smörgås`),
    "plain.html": inLatin1("<title>Smörgås</title>"),
  });
  await writeFile(join(folder, "secret.html"), "secret");
  await symlink(join(folder, "secret.html"), at("link.html"));
  await symlink(folder, at("door"));
  // A second name for the same file makes its link count 2, and twin.html is refused for that
  // although its own path lies inside the project.
  await link(at("twin.html"), at("other-name"));
  // Extending the empty file sets its size without writing 65 MiB of content, which is enough for
  // a check of the size.
  await truncate(at("huge.html"), 65 * MIB);
  // Opening a named pipe for reading waits until something writes to it. A publish that opened it
  // before looking at its type would hang here.
  execFileSync("mkfifo", [at("pipe.html")]);

  for (const [path, expected] of Object.entries({
    "../secret.html": "400 outside_workspace",
    "link.html": "400 outside_workspace",
    door: "400 outside_workspace",
    "missing.html": "404 file_not_found",
    "notes.txt": "400 not_html",
    "pipe.html": "400 not_a_file",
    "twin.html": "400 hard_linked",
    "empty.html": "400 empty_file",
    "local.jsx": "400 compile_failed",
    "unsafe.html": "400 unsafe_html_write",
    "fonts.html": "400 compile_failed",
  })) {
    assert.equal(outcome(await publish(path)), expected, path);
  }
  assert.deepEqual((await publish("huge.html")).body["details"], {
    limit: 25 * MIB,
    size: 65 * MIB,
  });
  const tooLong = await publish("plain.html", { title: "a".repeat(201) });
  assert.deepEqual(tooLong.body["details"], { limit: 200, length: 201 });
  // Checked before the one publish that is meant to succeed, so it covers all the refusals above.
  assert.equal(cloud.uploads.length, 0);

  await publish("plain.html");
  assert.partialDeepStrictEqual(cloud.uploads, [
    { title: "Smörgås", contentBase64: inLatin1("<title>Smörgås</title>").toString("base64") },
  ]);
});

test(
  "a folder goes up with its own files alone, and the others are named",
  posixOnly,
  async (t) => {
    const { cloud, write, publish, listed, withdraw, at } = await runPublishingServer(t);
    await write({
      "site/index.html": `${FONT}<video src="movie.mp4">`,
      "site/css/main.css": "p{}",
      "site/.env": "secret",
      "site/.git/config": "secret",
      "site/.DS_Store": "",
      "site/node_modules/a.js": "",
      "site/movie.mp4": "",
      "private.txt": "secret",
    });
    // The three links cover three cases: leak.txt leads out of the folder, though not out of the
    // project, and is skipped; theme.css leads to a file within it and goes up as a file of its
    // own; styles leads to a directory and isn't followed.
    await symlink(at("private.txt"), at("site/leak.txt"));
    await symlink(at("site/css/main.css"), at("site/theme.css"));
    await symlink(at("site/css"), at("site/styles"));

    const { body } = await publish("site");
    // Of the files in the folder .DS_Store is neither uploaded nor counted: the six skipped
    // entries are the ones listed next. A skipped directory counts as one entry, however much it
    // holds.
    assert.partialDeepStrictEqual(body, { title: "site", path: "site", files: 3, skippedCount: 6 });
    assert.deepEqual(body["skipped"], [
      { path: ".env", reason: "hidden" },
      { path: ".git/", reason: "hidden" },
      { path: "leak.txt", reason: "outside the folder" },
      { path: "movie.mp4", reason: "type not allowed" },
      { path: "node_modules/", reason: "folder not included" },
      { path: "styles/", reason: "folder not included" },
    ]);
    // Only movie.mp4 is named here, because index.html refers to it and would show a gap without
    // it.
    assert.match(String(body["notes"]), /aren't published with it \(movie\.mp4\)/);
    const { files } = cloud.uploads[0] as { files: { path: string }[] };
    assert.deepEqual(
      files.map(({ path }) => path),
      ["css/main.css", "index.html", "theme.css"],
    );
    assert.match(textOf(files[1]), /\/a\/lib\/v2\/font-inter\.css/);
    assert.equal(textOf(files[2]), "p{}");

    assert.equal((await publish("")).body["path"], ".");
    assert.partialDeepStrictEqual(await listed(), [
      { path: "site", kind: "folder", published: true },
    ]);
    // With the folder gone from its path there is nothing to publish, yet the page can still be
    // withdrawn by that path. The folder is put back for the limit check below.
    await rename(at("site"), at("deleted"));
    assert.equal(outcome(await publish("site")), "404 file_not_found");
    assert.equal((await withdraw({ path: at("site") })).body["id"], body["id"]);
    await rename(at("deleted"), at("site"));

    // The limit comes from the cloud's offer. Three files would go up and two are allowed, so the
    // count in the details leaves the skipped ones out.
    cloud.capabilities = offering({ limits: { maxFiles: 2 } });
    const refused = await publish("site");
    assert.deepEqual(
      [outcome(refused), refused.body["details"]],
      ["413 too_many_files", { limit: 2, count: 3 }],
    );
    assert.match(
      String(refused.body["message"]),
      /try again\. Skipped: \.git\/: hidden; .*type not allowed\.$/,
    );
  },
);

test("a page with a decomposed name, as from a Mac, is published by its listed one", async (t) => {
  const { write, publish, badge, withdraw, at } = await runPublishingServer(t);
  // Written in decomposed form, where ü is u followed by a combining mark, but asked for in
  // composed form. On a file system that compares names byte for byte the two differ, so the
  // server has to match them itself.
  await write({ ["Büro/Übersicht.html".normalize("NFD")]: PAGE });
  const listed = "Büro/Übersicht.html".normalize();
  const { id, path } = (await publish(listed, { as: "window" })).body;
  assert.equal(path, listed);
  assert.partialDeepStrictEqual(await badge(listed), { published: { id } });
  assert.equal(outcome(await withdraw({ path: at(listed) })), "200");
});

test("a page whose publish was answered into a cut connection is known as published", async (t) => {
  const { cloud, write, publish, badge } = await runPublishingServer(t);
  const lost = (name: string) =>
    Object.assign(new Error("lost", { cause: { name } }), { code: "vantor_unavailable" });
  await write({ "p.html": PAGE, "slow.html": PAGE });
  cloud.capabilities = offering({});
  // The cloud takes the upload, but its answer is lost as when a connection breaks. The server
  // sends the page again, and that second upload is version 2, which must be the version recorded.
  cloud.lostAnswers = [lost("TypeError")];
  assert.equal(outcome(await publish("p.html")), "201");
  assert.partialDeepStrictEqual(await badge("p.html"), { published: { version: 2 } });

  // A timeout isn't tried again. Three uploads in total are two for p.html and one for slow.html.
  cloud.lostAnswers = [lost("TimeoutError")];
  assert.equal(outcome(await publish("slow.html")), "503 artifacts_unavailable");
  assert.equal(cloud.uploads.length, 3);
});

test("a publish that can't be recorded, as on a full disk, succeeds and says so", async (t) => {
  t.mock.method(console, "warn", () => {});
  const { write, publish, badge, config } = await runPublishingServer(t);
  await write({ "p.html": PAGE, "site/index.html": PAGE });
  await publish("p.html");
  const { sqlite } = await openRuntimeSqliteDatabase(runtimeDbPath(config));
  // The trigger is created after p.html was published, so one page has a record and the other has
  // none. From here on every insert into the table fails.
  sqlite.exec(`CREATE TRIGGER full BEFORE INSERT ON published_artifacts
    BEGIN SELECT RAISE(ABORT, 'database or disk is full'); END`);
  for (const path of ["p.html", "site"]) {
    const { status, body } = await publish(path);
    assert.deepEqual([status, String(body["notes"]).slice(0, 16)], [201, "It is published,"]);
  }
  // The cloud has a second version by now, but the badge still shows what could last be recorded.
  assert.partialDeepStrictEqual(await badge("p.html"), { published: { version: 1 } });
});

test("the agent's token gets past neither the policy nor the member's approval", async (t) => {
  const { cloud, write, publish, approve, refresh, at, memberLeft } = await runPublishingServer(t);
  await write({ "p.html": PAGE, "other.html": PAGE });
  const approval = { permission: "publish", path: at("p.html") };
  cloud.capabilities = offering({ publish: "ask" });
  assert.equal(outcome(await approve(approval, "client")), "403 forbidden");
  assert.equal(
    outcome(await approve({ permission: "withdraw", id: "short" })),
    "400 invalid_approval",
  );
  assert.equal(outcome(await approve(approval)), "204");
  // The order matters: the refused try for other.html must not use up the approval of p.html, the
  // next publish does, and the one after it is refused again.
  const tries = [await publish("other.html"), await publish("p.html"), await publish("p.html")];
  assert.deepEqual(tries.map(outcome), [
    "403 publish_not_approved",
    "201",
    "403 publish_not_approved",
  ]);
  assert.equal(outcome(await publish("p.html", { as: "window" })), "201");

  // A yes ends with the desktop that sent it, and with the member who gave it.
  for (const replace of [() => setArtifactsPort(getArtifactsPort()), memberLeft]) {
    await approve(approval);
    await replace();
    assert.equal(outcome(await publish("p.html")), "403 publish_not_approved");
  }

  // A stored policy holds through an outage, and until a refresh has stored a looser one.
  cloud.capabilities = offering({ publish: "a-newer-word" });
  await refresh();
  // The loop assigns straight to cloud.capabilities, so the last value, an offer without a
  // restriction, is still in force for the refresh that follows.
  for (cloud.capabilities of [new Error("offline"), offering({})]) {
    assert.equal(outcome(await publish("p.html")), "403 publish_denied_by_policy");
  }
  await refresh();
  assert.equal(outcome(await publish("p.html")), "201");
});

test("a page goes to the organisation in which its publish began", async (t) => {
  const { cloud, write, publish, badge, ask } = await runPublishingServer(t);
  const choose = (brivaneOrgId: string) =>
    ask("PATCH /app/config", { as: "window", body: { ombrelay: { brivaneOrgId } } });
  await write({ "p.html": PAGE });
  await choose("org-small");
  // The organisation changes in the middle of the publish, while the server waits for the cloud's
  // capabilities. An organisation read only after that wait would send the page to org-large.
  cloud.capabilities = () => choose("org-large").then(() => offering({}));
  assert.equal(outcome(await publish("p.html")), "201");
  cloud.capabilities = offering({});
  assert.equal(cloud.uploads[0]?.organisation, "org-small");
  assert.equal((await badge("p.html"))["published"], null);
  await choose("org-small");
  assert.partialDeepStrictEqual((await badge("p.html"))["published"], { version: 1 });
});

test("a yes holds for the page as it was when the member was asked", async (t) => {
  const { cloud, write, publish, approve, at } = await runPublishingServer(t);
  cloud.capabilities = offering({ publish: "ask" });
  await write({ "news.html": PAGE, "site/index.html": PAGE });
  for (const [path, changed] of [
    ["news.html", "news.html"],
    ["site", "site/index.html"],
  ] as const) {
    // Taken before the edit, this is the page as the member saw it. The publish that sends it is
    // refused with 409, because the file no longer matches, although an approval for the path has
    // just been given.
    const state = await contentState(at(path));
    await write({ [changed]: "<p>Salaries" }); // while the question is open
    await approve({ permission: "publish", path: at(path) });
    assert.equal(outcome(await publish(path, { state })), "409 file_changed");
    // No state is sent this time, so the refusal comes from the approval itself, which covers the
    // content at the moment it was given.
    await write({ [changed]: "<p>Bonuses" }); // after the yes
    assert.equal(outcome(await publish(path)), "403 publish_not_approved");
    assert.deepEqual(cloud.uploads, []);
  }
});

test("a yes still holds when a program has only marked the files as synced", async (t) => {
  const { cloud, write, publish, approve, at } = await runPublishingServer(t);
  cloud.capabilities = offering({ publish: "ask" });
  await write({ "news.html": PAGE, "site/index.html": PAGE });
  for (const [path, page] of [
    ["news.html", "news.html"],
    ["site", "site/index.html"],
  ] as const) {
    // Afterwards the same bytes arrive in a new file that replaces the old one, helper files
    // appear beside it, and the mode changes after the yes. None of that may alter the state. In
    // the second round the content of ~$plan.docx changes too, from "news.html" to "site".
    const state = await contentState(at(path));
    await write({ [`${page}.tmp`]: PAGE });
    await rename(at(`${page}.tmp`), at(page));
    await write({ "site/.DS_Store": "", "site/~$plan.docx": path });
    await approve({ permission: "publish", path: at(path) });
    await chmod(at(page), 0o600);
    assert.equal(outcome(await publish(path, { state })), "201", path);
  }
});

test("the agent withdraws other people's records only with the member's approval", async (t) => {
  const { cloud, withdraw, approve } = await runPublishingServer(t);
  const id = crypto.randomUUID();
  // An answer that doesn't say how many records are other people's is treated like one that
  // reports some. Failing to find out refuses the withdrawal as well, with a code of its own.
  for (const [artifact, expected] of [
    [{ status: 200, json: { records: { others: 3 } } }, "403 withdraw_needs_approval"],
    [{ status: 200, json: {} }, "403 withdraw_needs_approval"],
    [{ status: 429, json: {} }, "429 rate_limited"],
    [new Error("offline"), "502 withdraw_failed"],
  ] as const) {
    cloud.artifact = artifact;
    assert.equal(outcome(await withdraw({ id, via: "member" })), expected);
  }
  assert.deepEqual(cloud.withdrawals, []);

  cloud.artifact = { status: 200, json: { title: "Party", records: { others: 3 } } };
  assert.deepEqual((await withdraw({ id })).body["details"], { id, title: "Party" });
  // The spaces around the id must be trimmed when the approval is stored, or the withdrawal below
  // wouldn't match it.
  await approve({ permission: "withdraw", id: ` ${id} ` });
  assert.equal(outcome(await withdraw({ id })), "200");
  assert.equal(outcome(await withdraw({ id }, "window")), "200");
  assert.deepEqual(
    cloud.withdrawals.map(({ via }) => via),
    ["agent", "member"],
  );
});

test("a refresh stores what the cloud says, and an outage changes nothing", async (t) => {
  const { cloud, refresh, publish, ask } = await runPublishingServer(t);
  const signedOut = Object.assign(new Error("signed out"), { code: "not_signed_in" });
  // The rows build on each other, because each refresh starts from what the former stored. In the
  // last one the offer is back before any reload took place, so the engine's tools fit again and
  // nothing counts as changed.
  for (const [capabilities, offer, changed, toolsMoved, published] of [
    [signedOut, "unknown", false, false, "401 not_signed_in"],
    [{ status: 503, json: null }, "unknown", false, false, "503 artifacts_unavailable"],
    [offering({ publish: "deny" }), "offered", true, false, "403 publish_denied_by_policy"],
    [{ status: 404, json: null }, "not-offered", true, true, "503 artifacts_not_offered"],
    // The engine hasn't been reloaded yet, so the reload is asked for again.
    [signedOut, "not-offered", true, true, "401 not_signed_in"],
    [offering({ publish: "deny" }), "offered", false, false, "403 publish_denied_by_policy"],
  ] as const) {
    cloud.capabilities = capabilities;
    assert.deepEqual(await refresh(), {
      available: offer === "offered",
      offer,
      changed,
      toolsMoved,
    });
    // No p.html was ever written in this test. These refusals therefore have to come before the
    // file is looked for, or the answer would be 404.
    assert.equal(outcome(await publish("p.html")), published);
  }

  const model = { chat: "large", effort: "low" };
  // The number given for image isn't a usable model name and is dropped, while the valid fields
  // beside it are kept.
  cloud.desktopConfig = {
    telemetryLevel: "off",
    allowBrowser: false,
    model: { ...model, image: 7 },
  };
  assert.equal((await refresh())["changed"], true);
  assert.deepEqual((await ask("GET /app/model")).body, { model });
  // An answer without any known setting must not be read as "no restrictions": the refusal of the
  // web tools from the former answer stays.
  cloud.desktopConfig = { error: "a proxy's page" };
  assert.equal((await refresh())["changed"], false);
  assert.partialDeepStrictEqual((await ask("GET /app/org-controls")).body, {
    refusals: [{ tools: ["web_*"] }],
  });

  // The member chooses another organisation before the answer of the former one comes.
  cloud.desktopConfig = async () => {
    const body = { ombrelay: { brivaneOrgId: "org-other" } };
    await ask("PATCH /app/config", { as: "window", body });
    // Set for whichever request comes next. The answer returned here belongs to the organisation
    // just left, and storing its allowBrowser would put the web refusals on the new one.
    cloud.desktopConfig = { telemetryLevel: "off" };
    return { telemetryLevel: "off", allowBrowser: false };
  };
  await refresh();
  assert.deepEqual((await ask("GET /app/org-controls")).body, { refusals: [] });
});

test("a component is previewed as it would be published, without the cloud", async (t) => {
  const { cloud, write, ask, at } = await runPublishingServer(t);
  cloud.capabilities = new Error("offline");
  await write({
    "a.jsx": "export default () => <p>Previewed</p>;",
    "broken.jsx": "<p",
    "p.html": PAGE,
  });
  const preview = (path: string) =>
    ask(`GET /app/artifacts/preview?path=${encodeURIComponent(at(path))}`);
  // Without a title of its own the component is shown under its file name. The s flag lets the
  // pattern run across line breaks.
  assert.match(String((await preview("a.jsx")).body["html"]), /<title>a\.jsx<\/title>.*Previewed/s);
  assert.equal(outcome(await preview("broken.jsx")), "400 compile_failed");
  assert.equal(outcome(await preview("p.html")), "400 not_jsx");
});

test("a new version says that its changed seed isn't shown", async (t) => {
  const { write, publish } = await runPublishingServer(t);
  // RULE is replaced for each page, once with a seed and once with a plain rule. The second page
  // also has the word "seed" in an ordinary script, which must not set off the note.
  const block = '<script type="application/json" id="brivane-data">{ "days": RULE }</script>';
  await write({
    "seeded.html": block.replace("RULE", '{ "seed": [{ "name": "Monday" }] }'),
    "other.html": `${block.replace("RULE", '"own"')}<script>const seeds = { "seed": 1 }</script>`,
  });
  const notes = async (path: string) => (await publish(path)).body["notes"];
  assert.deepEqual([await notes("seeded.html"), await notes("other.html")], [undefined, undefined]);
  assert.match(
    String(await notes("seeded.html")),
    /nobody sees that, and .* took out is still shown/,
  );
  assert.equal(await notes("other.html"), undefined);
});

test("a new version of a component keeps the title that it was given", async (t) => {
  const { write, publish } = await runPublishingServer(t);
  await write({ "a.jsx": "export default () => <p>Courses</p>;" });
  const titles = [];
  // No title, then a given one, then none again: the file name is used only as long as no title
  // was ever given.
  for (const title of [undefined, "Courses", undefined]) {
    titles.push((await publish("a.jsx", { title })).body["title"]);
  }
  assert.deepEqual(titles, ["a.jsx", "Courses", "Courses"]);
});

test("pages on a silent drive are named to the member, and all looks at them hold one thread", async (t) => {
  const { publish, write, ask, at } = await runPublishingServer(t);
  await write({ "p.html": PAGE, "a.jsx": "" });
  await publish("p.html");
  const look = (route: string, path: string) =>
    ask(`GET /app/artifacts/${route}?path=${encodeURIComponent(at(path))}`);
  // The drive answers again when this goes out of scope, also after a failed assertion. The page
  // was published before, so that the look at its badge has a record to check.
  using drive = silenceDrive(at("."));
  const answers = [
    await look("published", "p.html"),
    await look("preview", "a.jsx"),
    await publish("p.html"),
  ];
  assert.deepEqual(answers.map(outcome), Array(3).fill("409 folder_busy"));
  // Three requests came in, but only one call is stuck on the drive. Node's file calls share a
  // small pool of threads, so one stuck call per request would soon block work on other folders
  // too.
  assert.equal(drive.held.length, 1);
});
