// The one place where sections become the agent's prompt, always in the same order.
import { LANGUAGE_NAMES, shippedLanguage } from "@ombrelay/types/languages";
import { ENGINE_ENVIRONMENT_START } from "./engine-requests.ts";
import {
  combineInstructionSections,
  createInstructionSection,
  expandInstructionSection,
  type InstructionSection,
} from "./instruction-sections.ts";
import { PROMPT_SECTIONS } from "./section-texts.ts";

/** Each caller passes only its own keys. The texts themselves are in `sections/`. */
export type PromptSections = {
  core?: string;
  replyLanguage?: string;
  routing?: { body: string };
  /** Which of the member's connectors the agent has to do without. */
  missingConnectors?: string;
  agentSurface?: string;
  /** The list of the organisation's skills, which the caller writes. */
  connectSkills?: string;
  browser?: string;
  capabilitiesKnowledge?: string;
  refusedFolder?: InstructionSection;
  artifacts?: string;
  projectFolders?: string;
  addedFolders?: string;
};

type Prompt = {
  sections: PromptSections;
  /** The language chosen in Settings; none when the member never chose. */
  locale?: string | null | undefined;
};

export function composeOmbrelaySystemPrompt({ sections, locale }: Prompt): InstructionSection[] {
  const section = (id: string, body = "") => createInstructionSection(id, body);
  const { refusedFolder } = sections;
  // In the order of the prompt. The type asks for every key, so that no section is left out.
  const ordered: Record<keyof PromptSections, InstructionSection | undefined> = {
    core: section("core", sections.core),
    replyLanguage: section("reply-language", sections.replyLanguage),
    routing: section("routing", sections.routing?.body),
    missingConnectors: section("missing-connectors", sections.missingConnectors),
    agentSurface: section("agent-surface", sections.agentSurface),
    connectSkills: section("connect-skills", sections.connectSkills),
    browser: section("browser", sections.browser),
    capabilitiesKnowledge: section("capabilities-knowledge", sections.capabilitiesKnowledge),
    refusedFolder: refusedFolder && section(refusedFolder.id, refusedFolder.body),
    artifacts: section("artifacts", sections.artifacts),
    projectFolders: section("project-folders", sections.projectFolders),
    addedFolders: section("added-folders", sections.addedFolders),
  };
  const combined = combineInstructionSections(...Object.values(ordered));
  return expandInstructionSection(combined, "reply-language", (body) =>
    body.replace("{{instruction}}", () => replyLanguageInstruction(locale)),
  );
}

export function replyLanguageInstruction(locale: string | null | undefined): string {
  const language = shippedLanguage(locale);
  if (!language) return PROMPT_SECTIONS["reply-language-unchosen"];
  const name = LANGUAGE_NAMES[language];
  return PROMPT_SECTIONS["reply-language-chosen"].replace("{{language}}", () => name);
}

export const AGENT_PROMPT_START = createInstructionSection("core", PROMPT_SECTIONS.core).body;

/**
 * Whether these are the system texts of an agent's turn, and not of a title or a summary. A
 * member's own prompt may replace the core section, so the engine's environment block counts too.
 */
export function isOmbrelayAgentRequest([first = ""]: readonly string[]): boolean {
  return first.startsWith(AGENT_PROMPT_START) || first.includes(ENGINE_ENVIRONMENT_START);
}
