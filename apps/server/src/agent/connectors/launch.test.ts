import assert from "node:assert/strict";
import { test } from "node:test";
import { launchOf } from "./launch.ts";

const env = { Path: "C:\\Tools;C:\\App\\node_modules\\.bin", comspec: "C:\\cmd.exe" };

for (const { program, there, file = "C:\\cmd.exe", args, line } of [
  {
    program: "server",
    there: "C:\\Tools\\server.EXE",
    file: "C:\\Tools\\server.EXE",
    args: ["a b"],
  },
  {
    program: "npx",
    there: "C:\\Tools\\npx.CMD",
    args: ['say "hi"', "C:\\a&b\\"],
    line: String.raw`C:\Tools\npx.CMD ^"say^ \^"hi\^"^" ^"C:\a^&b\\^"`,
  },
  {
    program: "tool.cmd",
    there: "C:\\App\\node_modules\\.bin\\tool.cmd",
    args: ["50%"],
    line: String.raw`C:\App\node_modules\.bin\tool.cmd ^^^"50^^^%^^^"`,
  },
  { program: ".\\gone", there: "", args: [], line: ".\\gone" },
  { program: "./bin/run", there: "./bin/run.CMD", args: [], line: ".\\bin\\run.CMD" },
]) {
  test(`Windows starts ${program} as ${line ?? file}`, () => {
    assert.deepEqual(
      launchOf(program, args, env, "win32", (path) => path === there),
      line === undefined
        ? { file, args, verbatim: false }
        : { file, args: ["/d", "/s", "/c", `"${line}"`], verbatim: true },
    );
  });
}

test("elsewhere a command starts as it is written", () => {
  const started = launchOf("npx", ['say "hi"'], env, "linux");
  assert.deepEqual(started, { file: "npx", args: ['say "hi"'], verbatim: false });
});
