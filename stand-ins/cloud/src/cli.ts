/*
 * Turns the command line and the environment into options for `startCloud`, then prints where the
 * running cloud can be reached. `run` checks its input before it starts anything, and reports bad
 * input by throwing. The `try` around it is the one place that turns a failure into a message and
 * an exit code: 2 for wrong usage, 1 for the rest.
 */
import { parseArgs } from "node:util";
import { sortFaults } from "./faults.ts";
import { Refusal } from "./service.ts";
import { readOtherModel, readTokenSeconds, UsageError } from "./settings.ts";
import { startCloud } from "./start-cloud.ts";

/**
 * Must stand above the `await run()` below: `run` is hoisted, but this constant isn't.
 */
const HELP = `cloud-stand-in [--port NUMBER] [--json]

Takes the place of the maker's cloud on this computer: model API, sign-in, organisation.
  --port NUMBER   the port to listen on; 0, the default, takes any free one
  --json          prints the addresses and the access token as one line of JSON

A small model with a few rules answers. For a real one, name any OpenAI-compatible address:
  STAND_IN_MODEL_URL, STAND_IN_MODEL, STAND_IN_MODEL_KEY (where it needs one)
STAND_IN_TOKEN_SECONDS says how long an access token lives (3600).
STAND_IN_FAULTS makes the cloud misbehave: src/faults.ts lists how.`;

try {
  await run();
} catch (error) {
  const { code, message } = error as NodeJS.ErrnoException;
  const isUsage =
    error instanceof UsageError || error instanceof Refusal || code?.startsWith("ERR_PARSE_ARGS");
  if (code === "EADDRINUSE") {
    console.error("This port is in use. Choose another one, or --port 0 for any free one.");
  } else {
    console.error(isUsage ? `${message}\nSee cloud-stand-in --help.` : error);
  }
  // Setting the code rather than calling `process.exit` lets pending output be written first.
  process.exitCode = isUsage ? 2 : 1;
}

async function run() {
  const { values } = parseArgs({
    options: {
      port: { type: "string", default: "0" },
      json: { type: "boolean", default: false },
      help: { type: "boolean", short: "h", default: false },
    },
  });
  if (values.help) return console.log(HELP);
  const port = Number(values.port);
  // The pattern tests the text itself, since `Number` alone would take "" for 0 and "1e3" for
  // 1000.
  if (!/^\d+$/.test(values.port) || port > 65_535) {
    throw new UsageError(`--port takes a number from 0 to 65535, not "${values.port}".`);
  }

  // Unknown names are reported and left out, and the start goes on. Only names are sorted here:
  // `status=9` counts as known.
  const { known, unknown } = sortFaults(process.env.STAND_IN_FAULTS ?? "");
  if (unknown.length > 0) console.error(`Faults the cloud doesn't have: ${unknown.join(", ")}`);

  const otherModel = readOtherModel(process.env);
  const cloud = await startCloud({
    port,
    faults: known.join(),
    otherModel,
    tokenSeconds: readTokenSeconds(process.env),
    pauseMs: 15,
  });
  // `JSON.stringify` leaves out functions such as `stop`, so only data is printed.
  if (values.json) return console.log(JSON.stringify(cloud));
  console.log(`Model API      ${cloud.modelApi}
Sign-in        ${cloud.signIn}
Client id      ${cloud.clientId}
Platform       ${cloud.platform}
Organisation   ${cloud.organizationId}
Access token   ${cloud.accessToken}
Model          ${otherModel ? `${otherModel.model} at ${new URL(otherModel.url).host}` : "a few rules"}
What comes in  ${cloud.page}`);
}
