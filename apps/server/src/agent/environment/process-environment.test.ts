/*
 * Checks how the layers of the engine's environment are merged, and how that environment is masked
 * for display. Both platforms are tested with the same layers, so the differences come from the
 * platform argument.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { engineProcessEnv, shownEnvironment } from "./process-environment.ts";

const layers = {
  inherited: {
    PATH: "/bin",
    SHELL: "/bin/zsh",
    OMBRELAY_TOKEN: "1",
    OMBRELAY_HOST_TOKEN: "2",
    OPENCODE_CONFIG: "/mine.json",
    OTEL_SERVICE_NAME: "mine",
    OPENAI_API_KEY: "3",
    COMPANY_API_KEY: "4",
    NPM_CONFIG_CACHE: "/mine",
  },
  allowedProviderEnvNames: ["COMPANY_API_KEY"],
  memberEnv: { LINEAR_API_KEY: "5", OPENCODE_CONFIG: "/saved.json" },
  env: { OPENCODE_CONFIG: "/own.json", npm_config_cache: "/own", ABSENT: undefined },
};

test("the engine gets the app's variables over the member's, and no key to the server", () => {
  // Only the inherited layer is trimmed, so the saved `LINEAR_API_KEY` passes without being
  // allowed. `OPENCODE_CONFIG` is dropped from that layer, then set to "/saved.json" and finally
  // to "/own.json".
  assert.deepEqual(engineProcessEnv(layers, "linux"), {
    PATH: "/bin",
    SHELL: "/bin/zsh",
    COMPANY_API_KEY: "4",
    LINEAR_API_KEY: "5",
    NPM_CONFIG_CACHE: "/mine",
    OPENCODE_CONFIG: "/own.json",
    npm_config_cache: "/own",
  });
});

test("on Windows names differ by more than case, and no Unix shell is passed on", () => {
  const env = engineProcessEnv({ ...layers, env: { ...layers.env, Shell: "bash" } }, "win32");
  const folders = Object.entries(env).filter(([name]) => /^(shell|npm_config_cache)$/i.test(name));
  // The later spelling replaces the earlier one. The shell is removed after the merge, so even one
  // set by the app's layer is gone.
  assert.deepEqual(folders, [["npm_config_cache", "/own"]]);
});

test("what is shown of the environment holds no secret", () => {
  assert.deepEqual(
    shownEnvironment({ b_token: "1", OPENCODE_AUTH_CONTENT: "{}", A: "a", C: undefined }),
    [
      { name: "A", value: "a", redacted: false },
      { name: "b_token", value: "<redacted>", redacted: true },
      { name: "OPENCODE_AUTH_CONTENT", value: "<redacted>", redacted: true },
    ],
  );
});
