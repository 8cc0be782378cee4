import {
  type Environment,
  environmentValue,
} from "@ombrelay/foundation/process/environment-values";
import { pathWithInstallFolders } from "@ombrelay/foundation/process/install-folders";
import { ENGINE_SECRET_ENV_NAMES } from "../../agent/environment/engine-variables.ts";
import { memberShellValues } from "../engine-settings.ts";

/** The variables to lay over a shell command's environment, on top of those `alreadySet` for it. */
export function shellVariables(env: Environment, alreadySet: Environment): Record<string, string> {
  // The engine's hook can replace a variable but not remove it, so the secrets are set to "".
  const blanked = Object.fromEntries(ENGINE_SECRET_ENV_NAMES.map((name) => [name, ""]));
  const variables = { ...blanked, ...memberShellValues(env) };
  const home = environmentValue(env, "OMBRELAY_MEMBER_HOME");
  if (!home) return variables;
  // Looked up for each command, so that a program installed during a chat works in that chat.
  const whole = { ...env, ...alreadySet, ...variables };
  const path = pathWithInstallFolders({ platform: process.platform, home, env: whole });
  return path ? { ...variables, [path.key]: path.value } : variables;
}
