// The versions, plugin files and engine features behind a health report.
import { digestOfFile } from "@ombrelay/foundation/files/digest";
import { createFileCache } from "@ombrelay/foundation/files/file-cache";
import { messageOf } from "@ombrelay/foundation/values/errors";
import { sanitizeDiagnosticText } from "../../../agent/connectors/diagnostic-text.ts";
import { ombrelayPluginPath } from "../../../engine/configuration/plugin-files.ts";
import { OPENCODE_VERSION, SERVER_VERSION } from "../../../version.ts";
import type { SafeRecord } from "../desired/metadata.ts";
import type { CloudMcpInspection } from "./inspection.ts";
import { experimentalProviderToolsFromProjection } from "./projection.ts";

const PLUGINS = ["ombrelay-extensions-preview", "ombrelay-capabilities-knowledge"] as const;

/**
 * Kept at module level, so that successive health reports share one cache of digests.
 */
const digests = createFileCache(digestOfFile);

/** Never throws. */
export const pluginFileHashes = () =>
  Promise.all(
    PLUGINS.map((name) =>
      digests.read(ombrelayPluginPath(name)).then(
        (sha256) => ({ name, sha256 }),
        (error: unknown) => ({
          name,
          sha256: null,
          error: sanitizeDiagnosticText(messageOf(error)),
        }),
      ),
    ),
  );

/**
 * Gathered by the caller beforehand: `compatibilitySnapshot` reads no file and asks the engine
 * nothing. A null `directory` turns `directoryScoping` off.
 */
type Facts = {
  app: SafeRecord | undefined;
  directory: string | null;
  inspection: CloudMcpInspection;
  hashes: Awaited<ReturnType<typeof pluginFileHashes>>;
};

/**
 * The engine's features are inferred from the failures of the inspection, not asked for.
 * `toolIds`, for one, is true unless a failure's code starts with "opencode_tool_ids_", so
 * renaming those codes would change the report without an error.
 */
export function compatibilitySnapshot({ app, directory, inspection, hashes }: Facts) {
  const { failures, providerProjection, experimentalToolIds } = inspection;
  // A request that got no response has the code "opencode_engine_unreachable" at this stage, which
  // makes this true. The excluded code also stands for a model that can't call tools, which is an
  // answer about the model.
  const couldNotAskForModel = failures.some(
    ({ stage, code }) =>
      stage === "provider_projection" && code !== "provider_tool_projection_missing",
  );
  return {
    ombrelay: { serverVersion: SERVER_VERSION, app: app ?? null },
    opencode: { expectedVersion: OPENCODE_VERSION, ...inspection.opencodeVersion },
    pluginFileHashes: hashes,
    supportedFeatures: {
      dynamicMcp: true,
      directoryScoping: directory !== null,
      toolIds: !failures.some(({ code }) => code.startsWith("opencode_tool_ids_")),
      providerToolProjection: providerProjection.checked && !couldNotAskForModel,
      pluginCanaries: true,
    },
    experimentalToolIds,
    experimentalProviderTools: experimentalProviderToolsFromProjection(providerProjection),
  };
}
