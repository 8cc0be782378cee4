// Where a run works, and what its chat is made with: title, model and system text.
import { diskAdviceOn } from "@ombrelay/foundation/files/disk-full";
import { serverRoots } from "@ombrelay/foundation/layout/folder-layout";
import { fieldsOf, isRecord } from "@ombrelay/foundation/values/plain-object";
import { textOf } from "@ombrelay/foundation/values/texts";
import type { ScheduledTask, TaskModel } from "@ombrelay/types/scheduled-tasks";
import { resolveOfferedModel } from "../../agent/models/facts.ts";
import { readBrivaneModelFacts, readBrivaneOrganization } from "../../agent/models/facts-cache.ts";
import { isChatFolder } from "../../core/added-folders/chat-folder.ts";
import { addedFoldersFile } from "../../core/added-folders/engine-rules.ts";
import { markScheduled } from "../../core/added-folders/record.ts";
import { isProject } from "../../core/config/workspace-info.ts";
import type { EngineClient } from "../../core/engine-client/client.ts";
import { ApiError } from "../../core/http/errors.ts";
import { readStoredModelLock } from "../../core/state/app-rows.ts";
import { readRuntimeOpencodeConfig, runtimeProviderMap } from "../../core/state/engine-record.ts";
import { BRIVANE_PROVIDER_ID } from "../../core/state/model-provider.ts";
import { logFailure, type ScheduledTaskNeeds } from "./needs.ts";
import { failureMessage } from "./outcome.ts";

const ABOUT_RUNS = [
  "This message comes from a scheduled task, and nobody is there to answer: a question or a request for permission ends the run, and what needs the member's yes, such as an order, is left to them.",
  "Before you make a file anew that an earlier run made, read it, and keep what the member added.",
  "Your last words are what the member reads.",
].join(" ");

export type RunChats = ReturnType<typeof createRunChats>;

export function createRunChats({ config, clock, envKeys, ...needs }: ScheduledTaskNeeds) {
  const home = needs.home ?? serverRoots({ configPath: config.configPath }).home;
  const chatFolder = () =>
    config.workspaces.find((one) => isProject(one) && isChatFolder(one.path, home));

  /** By their ids; undefined when the engine was given no list. */
  async function modelsOfEngine() {
    const record = await readRuntimeOpencodeConfig(config).catch(() => ({}));
    const { models } = fieldsOf(runtimeProviderMap(record)[BRIVANE_PROVIDER_ID]);
    return isRecord(models) ? models : undefined;
  }

  return {
    workspaceOf: ({ folder }: ScheduledTask) =>
      folder ? config.workspaces.find(({ id }) => id === folder) : chatFolder(),

    /** Returns the new chat's id. */
    async create(client: EngineClient, task: ScheduledTask): Promise<string> {
      const { data, error } = await client.session.create({
        title: `${task.name} · ${titleStamp(new Date(clock()))}`,
      });
      const id = textOf(fieldsOf(data)["id"]);
      if (id) return id;
      const message = "OpenCode could not make the chat";
      const advice = diskAdviceOn(failureMessage(error));
      throw engineFailure(advice ? `${advice} (${message})` : message, { body: error });
    },

    /** While a chat of the chat folder is marked, the guards give it no added folders. */
    async markRunChat(workspaceId: string, chat: string, isRun: boolean): Promise<void> {
      if (chatFolder()?.id !== workspaceId) return;
      await markScheduled(addedFoldersFile(config), chat, isRun).catch((error) =>
        logFailure("record the run's chat", error),
      );
    },

    /**
     * The organisation's locked model, else the task's own for as long as it is offered. The engine
     * refuses a model that the window hasn't given it yet. Until then the model proxy alone sets the
     * locked one.
     */
    async modelFor({ model }: ScheduledTask): Promise<TaskModel> {
      const given = await modelsOfEngine();
      const isGiven = (id: string) => !given || Object.hasOwn(given, id);
      const lock = await readBrivaneOrganization(config)
        .then((organisation) => readStoredModelLock(config, organisation))
        .catch(() => null);
      if (lock && isGiven(lock.chat)) {
        return { providerID: BRIVANE_PROVIDER_ID, modelID: lock.chat };
      }
      const facts = await readBrivaneModelFacts(config).catch(() => new Map());
      const usable = new Map([...facts].filter(([id]) => isGiven(id)));
      return resolveOfferedModel(usable, model, BRIVANE_PROVIDER_ID);
    },

    async systemText(): Promise<string> {
      const variables = envSystemContext(await envKeys().catch(() => []));
      return [ABOUT_RUNS, ...(variables ? [variables] : [])].join("\n\n");
    },
  };
}

const engineFailure = (message: string, details?: object) =>
  new ApiError(502, "opencode_request_failed", message, details);

/** Such as "2026-10-05 08:30", in the computer's own time zone. */
function titleStamp(time: Date): string {
  const [month, day, hour, minute] = [
    time.getMonth() + 1,
    time.getDate(),
    time.getHours(),
    time.getMinutes(),
  ].map((part) => String(part).padStart(2, "0"));
  return `${time.getFullYear()}-${month}-${day} ${hour}:${minute}`;
}

/** The same text that the window sends with a typed message. */
function envSystemContext(keys: string[]): string | undefined {
  const names = [...new Set(keys)].filter((name) => /^[A-Za-z_][A-Za-z0-9_]*$/.test(name));
  if (names.length === 0) return undefined;
  return [
    "Brivane Plenvo environment variables configured:",
    ...names.sort((a, b) => a.localeCompare(b)).map((name) => `- ${name}`),
    "Only names are shown; values are secret. Use these names when relevant.",
  ].join("\n");
}
