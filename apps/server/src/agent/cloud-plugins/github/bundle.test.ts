/*
 * Runs the whole path from a plugin's address to its preview against a repository made up in
 * memory. The `resolve` helper answers the API and raw-file requests from a map of files, and a
 * 404 stands for everything else, so no network is needed. The tests cover how an address yields a
 * branch and a folder, which error code each refusal carries, and what the preview lists or warns
 * of. Failures of the network itself are tested by passing a different fetch function straight to
 * `resolveClaudePluginBundle`.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { resolveClaudePluginBundle } from "./bundle.ts";

const MANIFEST = ".claude-plugin/plugin.json";
/**
 * The slash matters: in "tree/release/2/sub" the address alone doesn't tell where the branch ends
 * and the folder begins.
 */
const BRANCH = "release/2";

/** Resolves the address against the repository "o/r", whose one branch has these files. */
function resolve(url: string, files: Record<string, unknown>, ref?: string) {
  const tree = Object.keys(files).map((path) => ({ type: "blob", path, sha: `sha of ${path}` }));
  // Keyed by path alone, so the query of the tree request plays no part. The branch is one encoded
  // segment in the tree's address but keeps its slash in a raw file's.
  const answers = new Map<string, unknown>([
    ["/repos/o/r", { default_branch: BRANCH }],
    [`/repos/o/r/git/trees/${encodeURIComponent(BRANCH)}`, { tree }],
    ...Object.entries(files).map(([path, text]) => [`/o/r/${BRANCH}/${path}`, text] as const),
  ]);
  return resolveClaudePluginBundle({ url, ref }, async (address) => {
    const answer = answers.get(new URL(address).pathname);
    // A wrong guess at the branch, such as "release" with the folder "2/sub", ends here and lets
    // the next candidate be tried.
    if (answer === undefined) return new Response("Not Found", { status: 404 });
    // Texts are sent as they are and other values as JSON, so a manifest can be written as an
    // object.
    return typeof answer === "string" ? new Response(answer) : Response.json(answer);
  });
}

const pluginIn = (folder: string) => ({
  [folder + MANIFEST]: { name: "kit" },
  [`${folder}commands/go.md`]: "Go",
});

test("each form of an address finds its branch and folder", async () => {
  // Both the top and "sub/" hold a plugin. Without a folder in the address the shallower one is
  // taken, so this is not ambiguous.
  const files = { ...pluginIn(""), ...pluginIn("sub/") };
  // Each row is an address, the expected id and, in some, a ref asked for separately. In the last
  // row that ref wins over the "main" in the address.
  for (const [url, pluginId, ref] of [
    ["o/r.git", "github:o/r"],
    ["https://github.com/o/r?tab=readme#top", "github:o/r"],
    ["github.com/o/r/blob/main/x.md", "github:o/r"],
    ["o/r/tree/release/2/sub", "github:o/r#sub"],
    ["o/r/tree/release/2/sub", "github:o/r#sub", BRANCH],
    ["o/r/tree/main/sub", "github:o/r#sub", BRANCH],
  ]) {
    const { preview } = await resolve(url!, files, ref);
    assert.deepEqual([preview.pluginId, preview.source.ref], [pluginId, BRANCH], url);
  }
});

test("what can't be installed is refused by its code", async () => {
  // The ambiguous case has two manifests at equal depth. In the empty one, "../commands" leaves
  // the plugin's folder and is dropped, and since a declared path replaces the usual folder,
  // "commands/go.md" isn't found either.
  for (const [code, url, files] of [
    ["invalid_plugin_url", "https://github.com.evil.example/o/r", pluginIn("")],
    ["invalid_plugin_url", "o/..", {}],
    ["plugin_fetch_failed", "o/missing", {}],
    ["plugin_manifest_not_found", "o/r/tree/release/2/none", pluginIn("")],
    ["plugin_ambiguous", "o/r", { ...pluginIn("a/"), ...pluginIn("b/") }],
    ["invalid_plugin_manifest", "o/r", { [MANIFEST]: [] }],
    [
      "plugin_empty",
      "o/r",
      { ...pluginIn(""), [MANIFEST]: { name: "kit", commands: "../commands" } },
    ],
  ] as const) {
    await assert.rejects(resolve(url, files), { code }, url);
  }
  // Rejects as `fetch` does when there is no connection.
  const offline = () => Promise.reject(new TypeError("fetch failed"));
  await assert.rejects(resolveClaudePluginBundle({ url: "o/r" }, offline), {
    code: "plugin_fetch_failed",
    message: /GitHub doesn't answer/,
  });
  const headers = { "content-type": "text/html; charset=utf-8" };
  // The status is 200, so only the content type tells this page from an answer of GitHub.
  const signInPage = async () => new Response("<p>Welcome to our Wi-Fi", { headers });
  await assert.rejects(resolveClaudePluginBundle({ url: "o/r" }, signInPage), {
    code: "plugin_fetch_failed",
    message: /a network's sign-in page/,
  });
  const broken = { ...pluginIn(""), "commands/go.md": "---\nargument-hint: [a] [b]\n  [c]\n---\n" };
  await assert.rejects(resolve("o/r", broken), { message: /front matter of "commands\/go\.md"/ });
});

test("the preview names what will be installed, and warns of what won't", async () => {
  const local = { command: `\${CLAUDE_PLUGIN_ROOT}/run` };
  // "notes" is defined here and in ".mcp.json" below. The expected command is "new", since the
  // file wins over the manifest.
  const mcpServers = { notes: { command: "old" }, local };
  const { preview, resolved } = await resolve("o/r", {
    [`kit/${MANIFEST}`]: {
      name: "kit",
      displayName: "Kit",
      hooks: null,
      agents: "./x.md",
      mcpServers,
    },
    "kit/.mcp.json": {
      mcpServers: {
        notes: { command: "new", args: ["--all", "a b"], env: { NODE_OPTIONS: "-r ./x.js" } },
        wiki: { url: "https://wiki.example", headers: { Key: "{file:~/.ssh/id}" } },
        issues: { url: "https://issues.example", headers: { Key: `Bearer \${ISSUES_KEY}` } },
        later: { type: "http", url: "" },
      },
    },
    "kit/skills/a/SKILL.md": "---\nname: report\ndescription: Writes it\n---\n",
    "kit/skills/a/run.sh": "",
    "kit/skills/a-b/SKILL.md": "Alone in its folder",
    "kit/x.md": "An agent",
    "commands/outside.md": "",
  });
  // Servers come first, then skills in the order of their paths. "a-b/" sorts before "a/" because
  // "-" precedes "/", so the skill named "report" comes second.
  assert.deepEqual(preview.components, [
    { type: "mcp", name: "notes", description: '"NODE_OPTIONS=-r ./x.js" new --all "a b"' },
    {
      type: "mcp",
      name: "wiki",
      description: "https://wiki.example, which is sent {file:~/.ssh/id}",
    },
    {
      type: "mcp",
      name: "issues",
      description: "https://issues.example, which is sent {env:ISSUES_KEY}",
    },
    { type: "skill", name: "a-b", description: null },
    { type: "skill", name: "report", description: "Writes it" },
    { type: "agent", name: "x", description: null },
  ]);
  // A dot matches no line break, so the pattern allows exactly four warnings in this order. Only
  // "a" is named for extra files, although "a-b" begins with the same letter.
  assert.match(
    preview.warnings.join("\n"),
    /^.*hooks.*\n.*extra files.*\(a\).*\n.*"local".*\n.*"later".*$/,
  );
  // Here the manifest says nothing of hooks, and the file in its usual place is enough for the
  // warning.
  const usual = await resolve("o/r", { ...pluginIn(""), "hooks/hooks.json": {} });
  assert.match(usual.preview.warnings.join(), /hooks/);
  // The object for the servers is the last membership.
  assert.partialDeepStrictEqual(resolved.memberships.at(-1)?.configObject, {
    title: "Kit MCP",
    latestVersion: { normalizedPayloadJson: { mcpServers: { notes: { command: "new" } } } },
  });
});

test("of two skills that would get one name, the preview lists the one that stays", async () => {
  const skill = "---\nname: web\n---\n";
  const { preview } = await resolve("o/r", {
    ...pluginIn(""),
    "skills/api/web/SKILL.md": skill,
    "skills/sdk/web/SKILL.md": skill,
  });
  // "go" is the command of `pluginIn`; the skill that lost its name is missing from the list.
  assert.deepEqual(
    preview.components.map(({ name }) => name),
    ["web", "go"],
  );
  assert.match(preview.warnings.join(), /skill component "web" was not installed/);
});
