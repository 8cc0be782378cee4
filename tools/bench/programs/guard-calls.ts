// Times what the folder guards add to a file tool's call, with the plugin that ships.
import { join } from "node:path";
import { createMemberDisk } from "../../../apps/server/src/opencode-plugins/testing/member-disk.ts";

const CALLS = 3000;
const PLUGIN = "../../../dist/opencode-plugins/ombrelay-present.js";

const times: number[] = [];
const disk = await createMemberDisk();
try {
  // Set before the import, so that the plugin finds these values even if it reads them while
  // loading.
  Object.assign(process.env, disk.env);
  const { ombrelayPresent } = await import(PLUGIN);
  const hooks = await ombrelayPresent({ directory: disk.a, worktree: "/" });
  const file = join(disk.a, "notes.md");
  const calls = [
    { tool: "read", args: { filePath: file } },
    { tool: "edit", args: { filePath: file, oldString: "text", newString: "texts" } },
    { tool: "write", args: { filePath: join(disk.a, "new", "plan.md"), content: "text" } },
    { tool: "grep", args: { path: disk.a, pattern: "text" } },
  ];
  // The calls take turns among the four tools, so 3,000 of them make 750 samples of each.
  for (let at = 0; at < CALLS; at++) {
    const { tool, args } = calls[at % calls.length]!;
    const began = performance.now();
    // The hook runs alone, without the tool after it. If it rejects a call, the program ends
    // without sending any times.
    await hooks["tool.execute.before"]({ tool, sessionID: "ses_1", callID: "call_1" }, { args });
    times.push(performance.now() - began);
  }
} finally {
  await disk.remove();
}
// Sent in one message after the loop, so that no sending falls between the samples.
process.send?.(times);
