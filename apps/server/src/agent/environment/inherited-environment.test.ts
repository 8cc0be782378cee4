import assert from "node:assert/strict";
import { test } from "node:test";
import {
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
  assert.deepEqual(asked, ["COMPANY_API_KEY"]);
  const inherited = withoutOpencodeEnv(
    withoutMemberTelemetryEnv(trimProviderCredentialEnv(computer, asked)),
  );
  assert.deepEqual(inherited, {
    PATH: "/bin",
    Company_Api_Key: "4",
    OMBRELAY_MODELS_API_KEY: "8",
  });
});
