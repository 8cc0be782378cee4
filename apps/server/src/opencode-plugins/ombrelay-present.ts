// The engine plugin that keeps the agent in its folders and gives its shell the member's own setup.
// Whatever else it does is a feature in the list below. The engine takes every export of this module
// for a plugin.
import { shownName } from "@ombrelay/types/shown-text";
import { composeOmbrelaySystemPrompt, isOmbrelayAgentRequest } from "../agent/prompts/compose.ts";
import { type EngineHooks, idleChatOf, type PluginInput } from "./engine-hooks.ts";
import { createGuards } from "./folder-guards/guards.ts";
import type { BeforeToolCall } from "./folder-guards/tool-calls.ts";
import { createKeptCopies } from "./present/copies-before-changes.ts";
import { createDocumentReads } from "./present/document-reads.ts";
import { createPresentContext, type PresentFeature } from "./present/feature.ts";
import { createFolderSections } from "./present/folder-sections.ts";
import { createCutReplies, createFollowUps } from "./present/follow-ups.ts";
import { createGoals } from "./present/goals.ts";
import { createInboxOutputs } from "./present/inbox-outputs.ts";
import { createLostConnectors } from "./present/lost-connectors.ts";
import { createNewerFiles } from "./present/newer-files.ts";
import { guardPlainText } from "./present/plain-text-guard.ts";
import { createPresenting } from "./present/presenting.ts";
import { shellVariables } from "./present/shell-variables.ts";
import { createStricterRules } from "./present/stricter-rules.ts";

export async function ombrelayPresent(input: PluginInput) {
  const context = createPresentContext(input);
  const { afterCall, whenIdle, ...documentReads } = createDocumentReads(context);
  const features: PresentFeature[] = [
    createFolderSections(context),
    createPresenting(context),
    createStricterRules(context),
    createLostConnectors(context),
    // Before the next one, which would have the agent read a document again for nothing.
    { beforeCall: guardPlainText },
    createNewerFiles(context),
    createKeptCopies(context),
    createInboxOutputs(context),
    { afterCall, whenIdle },
    createCutReplies(),
    createGoals(context),
  ];
  const sendFollowUp = createFollowUps(context, features);
  let guards: BeforeToolCall | undefined;

  return {
    tools: Object.fromEntries(features.flatMap(({ tools = {} }) => Object.entries(tools))),

    // The guards are made at the first call. A failure then refuses that call, whereas a failure
    // while loading would make the engine drop the plugin and run every call unguarded.
    async "tool.execute.before"(call, output) {
      guards ??= createGuards(
        { ...context, ...documentReads },
        features.flatMap(({ beforeCall }) => beforeCall ?? []),
      );
      await guards(call, output);
    },

    async "tool.execute.answer"(call, output) {
      for (const { afterCall } of features) await afterCall?.(call, output);
    },

    async "system.texts"({ sessionID }, { system }) {
      if (!isOmbrelayAgentRequest(system)) return;
      // The engine names the folder as it is, and a name may hold lines of its own.
      const { directory } = context;
      system[0] = system[0]!.replaceAll(directory, () => shownName(directory));
      const given = await Promise.all(features.map(({ sections }) => sections?.(sessionID)));
      const composed = composeOmbrelaySystemPrompt({ sections: Object.assign({}, ...given) });
      system.push(...composed.map(({ body }) => body));
    },

    async event({ event }) {
      for (const { onEvent } of features) onEvent?.(event);
      const chat = idleChatOf(event);
      if (!chat) return;
      for (const { whenIdle } of features) await whenIdle?.(chat);
      await sendFollowUp(chat);
    },

    async "shell.env"(_call, output) {
      Object.assign(output.env, shellVariables(context.env, output.env));
    },
  } satisfies EngineHooks;
}
