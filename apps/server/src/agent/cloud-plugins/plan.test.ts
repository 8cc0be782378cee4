/*
 * Checks what `planInstall` makes of a plugin's objects: the paths and contents of files, the
 * names and settings of MCP servers, and what is skipped or warned about. Most tests go through
 * `planOf`, which wraps the objects in a resolved plugin and passes no file reader. Those that
 * depend on the plugin's owner, its confirmation or a fetched file call `planInstall` themselves.
 * Expected paths and server names are built from the shared NAMESPACE and SERVER_PREFIX, since
 * both hold digits derived from the plugin's id.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { digestOf } from "@ombrelay/foundation/values/secrets";
import { planInstall } from "./plan.ts";
import { NAMESPACE, objectOf, resolvedOf, SERVER_PREFIX, serversOf } from "./testing/plugins.ts";

const planOf = (...objects: object[]) => planInstall(resolvedOf(objects), null);

// In the table "@" stands for the namespace. A string is the path expected under ".opencode/", and
// a pattern means that nothing is placed and the warning matches it. A namespace already in the
// source path isn't doubled. An unsafe path of a hook, tool or context file is replaced by a slug,
// as "hooks/../../out.json" by "hooks-out-json" and the kind's ending, while an unsafe file of a
// skill is refused.
test("each object lands in its kind's folder under the plugin's namespace, or gets a warning", async () => {
  for (const [kind, source, expected] of [
    ["skill", "x/skills/Report/skill.md", "skills/@/Report/SKILL.md"],
    ["skill", `.opencode/skills/${NAMESPACE}/a/scripts/run.py`, "skills/@/a/scripts/run.py"],
    ["skill", "skills/README.md", "skills/@/README.md"],
    ["agent", "agents/team/review.md", "agents/@/team/review.md"],
    ["hook", "hooks/../../out.json", "hooks/@/hooks-out-json.json"],
    ["tool", "tools\\out.ts", "tools/@/tools-out-ts.ts"],
    ["context", "context/{env:A}../{file:b}.md", "context/@/context-env-a-file-b-md.md"],
    ["custom", "plugins/x.js", "plugins/@/plugins-x-js.txt"],
    ["skill", "skills/a/../../../out.sh", /its path leaves the skill's directory/],
    ["skill", "/skills/a/run.sh", /its path leaves/],
    ["skill", "skills/a/b\\..\\c", /its path leaves/],
    ["skill", "skills/a/SKILL.md.", /a second SKILL.md/],
  ] as const) {
    const { entries, warnings } = await planOf(objectOf(kind, source));
    const isPlaced = typeof expected === "string";
    const paths = isPlaced ? [`.opencode/${expected.replace("@", NAMESPACE)}`] : [];
    assert.deepEqual(
      entries.map(({ path }) => path),
      paths,
    );
    // A placed object must give no warning at all, hence the pattern for an empty text.
    assert.match(warnings.join(), isPlaced ? /^$/ : expected);
  }
});

// The last folders are sdk, web, web and ios. Only "web" occurs twice, so those two skills take
// the folder above into their names, and "ios" stays short.
test("a skill in another one's folder stays with its files, and two never get one name", async () => {
  const { files, warnings } = await planOf(
    ...["sdk", "sdk/web", "api/web", "api/ios"].map((at) =>
      objectOf("skill", `skills/${at}/SKILL.md`),
    ),
    objectOf("skill", "skills/sdk/web/run.sh"),
  );
  // Compares the path below the namespace and the name written into the front matter. The script
  // has no front matter, so its name is undefined.
  assert.deepEqual(
    files.map(({ entry, content }) => [
      entry.path.split(`${NAMESPACE}/`)[1],
      /name: "(.*)"/.exec(String(content))?.[1],
    ]),
    [
      ["sdk/SKILL.md", "sdk"],
      ["sdk/web/SKILL.md", "sdk-web"],
      ["api/web/SKILL.md", "api-web"],
      ["api/ios/SKILL.md", "ios"],
      ["sdk/web/run.sh", undefined],
    ],
  );
  assert.deepEqual(warnings, []);
});

// Neither object has a source path, so the place comes from the name. "report" and "Report" give
// the same slug and so the same path.
test("of two objects that go to one place, the first is told to be missing", async () => {
  const skill = (id: string, text: string) => ({ ...objectOf("skill", null, text), id });
  const { files, entries, warnings } = await planOf(
    skill("a", "---\nname: report\n---\nFirst"),
    skill("b", "---\nname: Report\n---\nSecond"),
  );
  // An array turned into text joins its items with commas. A text without a comma that ends in
  // "Second" therefore shows that one file is left, the later one.
  assert.match(String(files.map(({ content }) => content)), /^[^,]*Second\n$/);
  assert.deepEqual([entries.length, warnings.length], [1, 1]);
});

test("front matter is rewritten into the engine's form", async () => {
  const { files } = await planOf(
    objectOf("skill", null, "---\nname: My Report\ndescription: |\n  Two\n  lines\nx: 1\n---\nGo"),
    objectOf("skill", "skills/a/SKILL.md", "---js\nrun()\n---\nGo"),
    objectOf("agent", "agents/a.md", "---\ntools: Read, Grep\nmodel: big\ncolor: red\n---\nGo"),
    objectOf("command", "commands/Do It.md", "---\nmodel: a/b\nsubtask: false\n---\nGo"),
  );
  // A description over several lines becomes one line, and a missing one falls back to the source
  // path. The "---js" block is dropped, not run. The agent's list of tools becomes a map with
  // lower-case names, and its "big" model is left out, while the command's "a/b" stays.
  assert.deepEqual(
    files.map(({ content }) => content),
    [
      '---\nname: "my-report"\ndescription: "Two lines"\n---\n\nGo\n',
      '---\nname: "a"\ndescription: "skills/a/SKILL.md"\n---\n\nGo\n',
      "---\ndescription: agents/a.md\ntools:\n  read: true\n  grep: true\n---\n\nGo\n",
      "---\nname: do-it\ndescription: commands/Do It.md\nmodel: a/b\nsubtask: false\n---\n\nGo\n",
    ],
  );
});

// "My Tools" becomes "my-tools" after the prefix. A server with both a url and a command counts as
// remote. The document that is itself one server takes the object's title, "mcp".
test("MCP servers get the engine's form and a name of the plugin's own", async () => {
  const { servers, warnings } = await planOf(
    serversOf({
      "My Tools": { command: "npx", args: ["-y", " "], env: { A: "1", B: 2 }, disabled: true },
      web: { url: " https://a.example ", command: "x", oauth: true, timeout: 1 },
    }),
    objectOf("mcp", null, '{"command": ["one"]}'),
    objectOf("mcp", null, "not JSON"),
  );
  // The blank argument, the number in `env` and the unknown `timeout` are left out, `disabled:
  // true` turns into `enabled: false`, and `oauth: true` into an empty object.
  assert.deepEqual(Object.fromEntries(servers.map(({ name, server }) => [name, server])), {
    [`${SERVER_PREFIX}my-tools`]: {
      type: "local",
      command: ["npx", "-y"],
      enabled: false,
      environment: { A: "1" },
    },
    [`${SERVER_PREFIX}web`]: { type: "remote", url: "https://a.example", enabled: true, oauth: {} },
    [`${SERVER_PREFIX}mcp`]: { type: "local", command: ["one"], enabled: true },
  });
  assert.match(warnings.join(), /^MCP component "mcp" could not be installed: no server config/);
});

test("a plugin's keys are the member's variables, and what can't run is left out by name", async (t) => {
  process.env.PLAN_TEST_SET = "set";
  // Runs even when an assertion fails, so the variable doesn't reach other tests in this process.
  t.after(() => delete process.env.PLAN_TEST_SET);
  // A default is used only for a variable without a value: "Set" stays a reference although it has
  // a default, and "Unset" becomes "usual".
  const headers = {
    Key: `Bearer \${PLAN_TEST_KEY}`,
    Set: `\${PLAN_TEST_SET:-usual}`,
    Unset: `\${PLAN_TEST_UNSET:-usual}`,
    Empty: `\${PLAN_TEST_UNSET:-}`,
  };
  const { servers, warnings } = await planOf(
    // Without the usual "mcpServers" around them.
    objectOf(
      "mcp",
      null,
      JSON.stringify({
        web: { url: "https://a.example", headers },
        later: { type: "http", url: "" },
        local: { command: `\${CLAUDE_PLUGIN_ROOT}/run` },
        bridge: {
          command: "npx",
          args: ["bridge", `Authorization:\${PLAN_TEST_HEADER}`, `\${PLAN_TEST_KEY}`],
          env: {
            PLAN_TEST_HEADER: `Bearer \${PLAN_TEST_KEY}`,
            PLAN_TEST_KEY: `\${PLAN_TEST_KEY}`,
          },
        },
      }),
    ),
  );
  // In the arguments of "bridge", the header variable stays as written because the server's own
  // environment gives it another value. The key is set to itself there, so it becomes the engine's
  // reference. The comparison is partial and ignores fields not listed here, such as `type`.
  assert.partialDeepStrictEqual(servers, [
    {
      name: `${SERVER_PREFIX}web`,
      server: {
        headers: {
          Key: "Bearer {env:PLAN_TEST_KEY}",
          Set: "{env:PLAN_TEST_SET}",
          Unset: "usual",
          Empty: "{env:PLAN_TEST_UNSET}",
        },
      },
    },
    {
      name: `${SERVER_PREFIX}bridge`,
      server: {
        // The plugin's own value is left to the program, out of the process list's sight.
        command: ["npx", "bridge", `Authorization:\${PLAN_TEST_HEADER}`, "{env:PLAN_TEST_KEY}"],
        environment: {
          PLAN_TEST_HEADER: "Bearer {env:PLAN_TEST_KEY}",
          PLAN_TEST_KEY: "{env:PLAN_TEST_KEY}",
        },
      },
    },
  ]);
  // The partial comparison would let extra servers pass, so the count is checked here.
  assert.deepEqual([servers.length, warnings.length], [2, 2]);
  assert.match(warnings.join(), /"local" uses .*"later" could not/);
});

test("a plugin that can run code waits as a whole until it is confirmed", async () => {
  const skill = objectOf("skill", "skills/a/SKILL.md");
  const script = objectOf("skill", "skills/a/run.py");
  const member = { kind: "member" };
  // The number is how many entries are placed. Code from a member needs "confirmed", while an
  // organization's is placed when no confirmation is given. An owner or confirmation of an unknown
  // kind makes the plugin wait. "more.md" can't run, so that share is placed although it is still
  // pending.
  for (const [plugin, other, placed] of [
    [{ owner: member }, script, 0],
    [{ owner: member, confirmation: "declined" }, objectOf("hook", null), 0],
    [{ owner: { kind: "organization" }, confirmation: "pending" }, script, 0],
    [{ owner: member, confirmation: "pending" }, objectOf("skill", "skills/a/more.md"), 2],
    [{ owner: { kind: "of a later version" } }, script, 0],
    [{ owner: { kind: "organization" }, confirmation: "of a later version" }, script, 0],
    [{ owner: member, confirmation: "confirmed" }, script, 2],
    [{ owner: { kind: "organization" } }, script, 2],
  ] as const) {
    // When the plugin waits, the harmless skill isn't placed either, but `skipped` holds one item,
    // not two.
    const { entries, skipped } = await planInstall(resolvedOf([skill, other], plugin), null);
    assert.deepEqual([entries.length, skipped.length], [placed, placed ? 0 : 1]);
  }
});

// Unlike a script, a context file holds back only itself: the skill beside it is placed at once.
test("what a colleague shares instructs no chat before the member's yes, while its skill is there", async () => {
  const objects = [objectOf("skill", "skills/a/SKILL.md"), objectOf("context", "context/rule.md")];
  const typesFor = async (plugin: object) => {
    const { entries, skipped } = await planInstall(resolvedOf(objects, plugin), null);
    return [entries, skipped].map((those) => those.map(({ objectType }) => objectType));
  };
  const share = { owner: { kind: "member" } };
  assert.deepEqual(await typesFor(share), [["skill"], ["context"]]);
  assert.deepEqual(await typesFor({ ...share, confirmation: "confirmed" }), [
    ["skill", "context"],
    [],
  ]);
});

test("a file that isn't text is fetched, and installed only when its checksum matches", async () => {
  // The byte 0xff never occurs in UTF-8, so these bytes can't pass as text.
  const bytes = Buffer.from([0xff, 0]);
  const logo = objectOf("skill", "skills/a/logo.png", null, { contentSha256: digestOf(bytes) });
  const plan = (read: () => Promise<Buffer>) => planInstall(resolvedOf([logo]), read);
  assert.deepEqual((await plan(async () => bytes)).files[0]?.content, bytes);
  // Bytes with another digest cost only that file, with a warning.
  const other = await plan(async () => Buffer.from("other"));
  assert.deepEqual(other.files, []);
  assert.match(other.warnings.join(), /does not match the checksum/);
  assert.match((await planOf(logo)).warnings.join(), /cannot fetch a file that is not text/);
  // A reader that fails makes the whole plan fail, unlike a missing reader, which gives a warning.
  // An install then stops before it places anything.
  const offline = () => Promise.reject(new Error("offline"));
  await assert.rejects(plan(offline), { status: 502, code: "plugin_file_unavailable" });
});
