/*
 * Checks which keys reach the engine from two sources. Keys from the computer's environment pass
 * only if a provider in the configuration asks for them, while keys that the member saved in the
 * app pass by the form of their name alone. The first test chains the filters, feeding the names
 * that the providers ask for into the trimming.
 */
import assert from "node:assert/strict";
import { mkdtemp, rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { test } from "node:test";
import { createEnvService } from "@ombrelay/foundation/process/saved-variables";
import {
  memberSavedCredentialEnv,
  provisionedProviderEnvNames,
  trimProviderCredentialEnv,
  withoutMemberTelemetryEnv,
  withoutOpencodeEnv,
} from "./inherited-environment.ts";

const computer = {
  PATH: "/bin",
  OPENAI_API_KEY: "1",
  linear_api_key: "2",
  AWS_PROFILE: "3",
  Company_Api_Key: "4",
  OTEL_EXPORTER_OTLP_ENDPOINT: "5",
  otel_logs_exporter: "6",
  OPENCODE_CONFIG: "7",
  OMBRELAY_MODELS_API_KEY: "8",
};

test("of the computer's keys the engine inherits those that the organisation's providers ask for", () => {
  const asked = provisionedProviderEnvNames({
    provider: {
      company: { env: [" COMPANY_API_KEY ", "", 7, "COMPANY_API_KEY"] },
      odd: { env: "OPENAI_API_KEY" },
      brivane: { env: ["OPENAI_API_KEY"] }, // the app's own provider needs none
    },
  });
  // Names are trimmed and merged, and blanks and the number are dropped. `odd` adds nothing, as
  // its `env` is no list.
  assert.deepEqual(asked, ["COMPANY_API_KEY"]);
  const inherited = withoutOpencodeEnv(
    withoutMemberTelemetryEnv(trimProviderCredentialEnv(computer, asked)),
  );
  // `Company_Api_Key` matches whatever its case and keeps its spelling. The app's own key ends in
  // `_API_KEY` too, but its prefix exempts it.
  assert.deepEqual(inherited, {
    PATH: "/bin",
    Company_Api_Key: "4",
    OMBRELAY_MODELS_API_KEY: "8",
  });
});

test("of the variables that the member saved, the keys are passed on by name", async (t) => {
  const folder = await mkdtemp(join(tmpdir(), "saved-keys-"));
  t.after(() => rm(folder, { recursive: true }));
  const file = join(folder, "env.json");
  await createEnvService(file).upsertMany([
    { key: "LINEAR_API_KEY", value: " k " },
    { key: "EDITOR", value: "vi" },
  ]);
  assert.deepEqual(await memberSavedCredentialEnv(file), { LINEAR_API_KEY: " k " });
});
