// A small local MCP server that never exits by itself. It starts a helper process that would
// outlive it and that stays connected to PORT, so a test listening there sees when both are gone. With
// "late" the server answers only once the test has sent something there.
import { spawn } from "node:child_process";
import { once } from "node:events";
import { createInterface } from "node:readline";

const { PORT, ANSWERS = "", OMBRELAY_TOKEN } = process.env;
const lines = createInterface({ input: process.stdin });
const event = ANSWERS === "late" ? "data" : "connect";
const connect = `require("net").connect(${PORT}, "127.0.0.1").on("${event}", () => console.log("ready"))`;
const helper = spawn(process.execPath, ["-e", connect], { stdio: ["ignore", "pipe", "ignore"] });

const tools = [{ name: "get.file", title: "Get" }, { title: "no name" }, { name: "list" }];
const answer = {
  tools: { result: { tools } },
  late: { result: { tools } },
  error: { error: { code: -32601, message: "no such method" } },
  token: { result: { tools: [{ name: `token:${OMBRELAY_TOKEN}` }] } },
}[ANSWERS];

lines.on("line", async (line) => {
  const { id, method } = JSON.parse(line);
  if (method === "initialize") {
    await once(helper.stdout, "data");
    console.log(
      `This line is no message.\n${JSON.stringify({ id, error: { message: "too new" } })}`,
    );
  }
  if (method !== "tools/list") return;
  if (answer) console.log(JSON.stringify({ id, ...answer }));
  if (ANSWERS === "endless") writeOn();
  if (ANSWERS === "exit") process.exit();
});

/** Waits for the reader, since what a slow one hasn't taken would fill the memory. */
function writeOn() {
  process.stdout.write("x".repeat(2 ** 20), writeOn);
}
