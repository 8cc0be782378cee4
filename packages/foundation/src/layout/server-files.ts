import { type LayoutInput, readLayoutInput } from "./layout-input.ts";

type UsualPlaces = { configFile: string; envFile: string };

/** The local server's files: beside its configuration file, unless a variable of their own moves them. */
export function serverFiles(input: LayoutInput, usual: UsualPlaces) {
  const { join, dirname, fileSet } = readLayoutInput(input);
  const configFile = fileSet("OMBRELAY_SERVER_CONFIG") ?? usual.configFile;
  const runtimeDb = fileSet("OMBRELAY_RUNTIME_DB") ?? join(dirname(configFile), "runtime.sqlite");
  const runtimeDir = dirname(runtimeDb);
  const tokensFile = fileSet("OMBRELAY_TOKEN_STORE") ?? join(dirname(configFile), "tokens.json");
  // Saved variables don't follow the configuration file.
  const envFile = fileSet("OMBRELAY_ENV_STORE") ?? usual.envFile;
  return {
    configFile,
    runtimeDb,
    runtimeDbWal: `${runtimeDb}-wal`,
    runtimeDbShm: `${runtimeDb}-shm`,
    runtimeDir,
    /** What the engine is configured with. */
    runtimeConfigFile: join(runtimeDir, "runtime-opencode-config.json"),
    tokensFile,
    tokensDir: dirname(tokensFile),
    envFile,
    envDir: dirname(envFile),
    /** Relative to a workspace folder: where its audit log lay before the audit folder. */
    legacyAuditRelative: join(".opencode", "ombrelay", "audit.jsonl"),
  };
}
