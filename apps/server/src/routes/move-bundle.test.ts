/*
 * Moves a small bundle of another assistant's pages into a workspace and looks at what lands on
 * disk. Each test starts a publishing server and sends the same bundle through the preview, place
 * and import steps, overriding parts of the request where a case needs it. A map file in the site
 * remembers which folder each page went to, which is how a second move finds the first one's
 * folder. The later tests damage that map, or swap a folder for a link, to check that nothing is
 * written elsewhere.
 */
import assert from "node:assert/strict";
import { mkdir, readdir, readFile, rm, symlink } from "node:fs/promises";
import { basename, join } from "node:path";
import { type TestContext, test } from "node:test";
import type { MovePlacement, MovePreview } from "@ombrelay/types/move-bundle";
import { bundleOf } from "../features/artifacts/move/testing/bundles.ts";
import { runPublishingServer } from "./testing/publishing-server.ts";

const MAP = ".brivane-move.json";

/**
 * In Latin-1 the ö and å are single bytes that aren't valid UTF-8, so decoding and rewriting this
 * file as UTF-8 would spoil them. It is given as a buffer to keep those bytes.
 */
const IN_LATIN_1 = {
  name: "export/pages/second-page/files/menu.html",
  data: Buffer.from("<p>Smörgås<script src='/_runtime/mermaid.js'></script>", "latin1"),
};

/**
 * The id `__proto__` would go astray in a lookup that uses a plain object carelessly. The two
 * titles give folder names that differ only in case, and the last page has no title at all, so its
 * id has to name the folder.
 */
const FILES = {
  "pages/__proto__/page.json": {
    title: "Team: board.",
    raw: { declaration: { db: { rules: [{ path: "votes/{self}" }] } } },
  },
  "pages/__proto__/files/index.html":
    '<!doctype html><head lang="en"><script>claude.use("db")</script>',
  "pages/__proto__/db/votes/v1.json": { yes: true },
  "pages/second-page/page.json": { title: "TEAM BOARD" },
  "pages/second-page/files/index.html":
    "<script src='/_runtime/mermaid-11.js'></script>window.claude",
  "pages/empty/page.json": {},
};

const zipBase64 = bundleOf(FILES, [IN_LATIN_1]).toString("base64");

async function runMove(t: TestContext) {
  const server = await runPublishingServer(t);
  // `more` is spread last, so a test can replace the bundle or the workspace too.
  const step = (name: string, more = {}) =>
    server.ask(`POST /app/move/${name}`, {
      as: "window",
      body: { zipBase64, workspaceId: server.config.workspaces[0]?.id, ...more },
    });
  return {
    ...server,
    step,
    // Folder names of the placed pages come first, then the codes of the failed ones, so one array
    // shows both outcomes.
    async place(...sourceIds: string[]) {
      const { placed, failed } = (await step("place", { sourceIds })).body as MovePlacement;
      return [...placed.map(({ path }) => basename(path)), ...failed.map(({ code }) => code)];
    },
    previewed: async () =>
      ((await step("preview")).body as MovePreview).pages.find(
        ({ sourceId }) => sourceId === "__proto__",
      ),
  };
}

test("pages get folders of their own, with what they need to run here", async (t) => {
  const { place, write, at } = await runMove(t);
  await write({ "TEAM BOARD (second)/index.html": "The member's own" });
  // Five ids give three folders: the unknown one and the repeated one add neither a folder nor a
  // failure. The member already has "TEAM BOARD (second)", so the second page gets a further " 2"
  // instead of overwriting it.
  const folders = await place("__proto__", "second-page", "empty", "unknown", "__proto__");
  assert.deepEqual(folders, ["Team board", "TEAM BOARD (second) 2", "empty"]);
  // The page's description and its records aren't copied as files; the records' content is found
  // inside the HTML below.
  assert.deepEqual(await readdir(at("Team board")), ["index.html"]);
  // What is added stands right after the opening head tag and before the page's own script, which
  // calls `claude` as soon as it runs.
  assert.match(
    await readFile(at("Team board/index.html"), "utf8"),
    /<head lang="en"><script src=.*dompurify.*claude-v1.*\{"collections":\{"votes":"votes"\}\}.*id="brivane-data">\{"votes":"own"\}<\/script><script>claude/,
  );
  // This page has no head, so the addition goes to the very start of the file.
  assert.match(
    await readFile(at("TEAM BOARD (second) 2/index.html"), "utf8"),
    /^<script>window\.claude=.*src='\/a\/lib\/v2\/mermaid\.js'/,
  );
  // Read as Latin-1 to compare byte for byte: only the address of the script has changed.
  const menu = await readFile(at("TEAM BOARD (second) 2/menu.html"), "latin1");
  assert.equal(menu, "<p>Smörgås<script src='/a/lib/v2/mermaid.js'></script>");
});

test("a page moved again goes to its folder, and the member is told of their own edits first", async (t) => {
  const { place, previewed, write } = await runMove(t);
  // The one record is `votes/v1.json`.
  assert.partialDeepStrictEqual(await previewed(), {
    movedBefore: false,
    recordCount: 1,
    perPerson: true,
  });
  // Placed at the same time, twice for one page, so the steps compete for the same map. The
  // previews below still find the first page in it.
  await Promise.all([place("__proto__"), place("empty"), place("empty")]);
  await write({ "Team board/index.html": "edited" });
  assert.partialDeepStrictEqual(await previewed(), { movedBefore: true, changedInBrivane: true });
  // Placing again writes over the edit in the same folder, after which the preview reports no
  // change by the member.
  assert.deepEqual(await place("__proto__"), ["Team board"]);
  assert.partialDeepStrictEqual(await previewed(), { movedBefore: true, changedInBrivane: false });
});

test("neither the move map nor a link leads a page out of its place", {
  skip: process.platform === "win32",
}, async (t) => {
  const { place, step, write, at, site, folder } = await runMove(t);
  // A map that names `.git` as a page's folder must not be followed: it is set aside under a
  // `.broken-` name and the page gets a folder from its title.
  await write({ [MAP]: '{"claude":{"second-page":".git"}}' });
  assert.deepEqual(await place("second-page"), ["TEAM BOARD"]);
  assert.ok((await readdir(site)).some((name) => name.startsWith(`${MAP}.broken-`)));

  await mkdir(join(folder, "outside"));
  await rm(at("TEAM BOARD"), { recursive: true });
  // The folder that the map now remembers has become a link out of the site. The page must fail,
  // and the folder behind the link must stay empty.
  await symlink(join(folder, "outside"), at("TEAM BOARD"));
  t.mock.method(console, "warn", () => {});
  assert.deepEqual(await place("second-page"), ["write_failed"]);
  assert.deepEqual(await readdir(join(folder, "outside")), []);

  // A directory in the map's place can't be read as a file. The whole request is then refused and
  // no page is placed, as the last check shows.
  await rm(at(MAP));
  await mkdir(at(MAP));
  assert.equal(
    (await step("place", { sourceIds: ["__proto__"] })).body["code"],
    "move_map_unreadable",
  );
  // The comparison minds case, so the link "TEAM BOARD" from above doesn't count.
  assert.ok(!(await readdir(site)).some((name) => name.startsWith("Team")));
});

test("a request that can't be served says why", async (t) => {
  const { step } = await runMove(t);
  // Each row changes one thing in an otherwise valid request. The page "empty" is in the bundle
  // but has no records to import, unlike the unknown one, so the two codes differ.
  for (const [name, body, code] of [
    ["place", { sourceIds: [] }, "invalid_request"],
    ["preview", { zipBase64: "AAAA" }, "invalid_bundle"],
    ["preview", { workspaceId: "other" }, "workspace_not_found"],
    ["import", { sourceId: "unknown", artifactId: "a" }, "page_not_found"],
    ["import", { sourceId: "empty", artifactId: "a" }, "import_unavailable"],
  ] as const) {
    assert.equal((await step(name, body)).body["code"], code);
  }
});
