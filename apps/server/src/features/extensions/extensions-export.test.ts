/*
 * Sets up a temporary server with one skill and two MCP servers, one of which is defined twice,
 * and exports them along with names that don't exist. A single comparison then covers the order,
 * the chosen definition, the masking and the missing names.
 */
import assert from "node:assert/strict";
import { mkdir, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { test } from "node:test";
import { addMcp } from "../../agent/connectors/entries.ts";
import { upsertSkill } from "../../agent/skills/store.ts";
import { temporaryServer } from "../../core/state/testing/temporary-server.ts";
import { exportExtensions } from "./extensions-export.ts";

test("an export holds what was asked for without its secrets, and names the rest", async (t) => {
  const { config, folder } = await temporaryServer(t);
  process.env["OMBRELAY_CONTENT_ROOT"] = folder;
  const own = { type: "remote", url: "https://own.example" };
  await writeFile(join(folder, "opencode.json"), JSON.stringify({ mcp: { notes: own } }));
  // A second `notes` beside the one in `opencode.json`. The export must hold the file's entry,
  // with `config.global` as its source.
  await addMcp(config, "notes", { type: "local", command: ["notes"] });
  // The password contains an `@` itself, so it ends only at the last one before the host. `token`
  // is masked although it holds just a placeholder, while `{env:BOX}` in the path and `box=1`
  // stay.
  await addMcp(config, "mail", {
    type: "remote",
    url: "https://me:p@ss@m.example/{env:BOX}?api_key=x&box=1&token={env:T}#top",
    headers: { Authorization: "x" },
  });
  const skills = join(folder, "skills");
  await mkdir(skills);
  const content = "---\nname: brief\ndescription: Writes briefs\n---\nText\n";
  await upsertSkill(skills, { name: "brief", content });

  // A name that isn't found doesn't fail the export. `gone` is reported separately for skills and
  // for MCP servers.
  assert.deepEqual(
    await exportExtensions({
      config,
      skills: ["brief", "gone"],
      mcps: ["notes", "gone", "mail"],
    }),
    {
      components: [
        { kind: "skill", name: "brief", description: "Writes briefs", content },
        { kind: "mcp", name: "notes", source: "config.global", config: own, redactedKeys: [] },
        {
          kind: "mcp",
          name: "mail",
          source: "config.remote",
          config: {
            type: "remote",
            url: "https://me:<redacted>@m.example/{env:BOX}?api_key=<redacted>&box=1&token=<redacted>#top",
            headers: { Authorization: "<redacted>" },
          },
          redactedKeys: ["headers.Authorization", "url"],
        },
      ],
      missing: { skills: ["gone"], mcps: ["gone"] },
    },
  );
});
