/*
 * Checks how sections become the agent's prompt and how a request is recognised as the agent's
 * own. Most cases pass made-up one-letter bodies, so that order, trimming and removal show without
 * the real texts. The last test instead compares the shipped texts with the files on disk.
 */
import assert from "node:assert/strict";
import { readdirSync } from "node:fs";
import { join } from "node:path";
import { test } from "node:test";
import {
  AGENT_PROMPT_START,
  composeOmbrelaySystemPrompt,
  isOmbrelayAgentRequest,
  replyLanguageInstruction,
} from "./compose.ts";
import { PROMPT_SECTIONS, SECTION_NAMES } from "./section-texts.ts";

const idsOf = (sections: { id: string }[]) => sections.map(({ id }) => id);

test("sections come in one order, whatever order they are given in", () => {
  // The keys are shuffled on purpose. missingConnectors is not given, so its empty section is
  // dropped and has no id in the result.
  const composed = composeOmbrelaySystemPrompt({
    sections: {
      addedFolders: "a",
      projectFolders: "p",
      artifacts: "a",
      refusedFolder: { id: "refused-folder-chat", body: " r\n" },
      capabilitiesKnowledge: "c",
      browser: "b",
      connectSkills: "s",
      agentSurface: "a",
      routing: { body: "r" },
      replyLanguage: "l",
      core: "c",
    },
  });
  assert.deepEqual(idsOf(composed), [
    "core",
    "reply-language",
    "routing",
    "agent-surface",
    "connect-skills",
    "browser",
    "capabilities-knowledge",
    "refused-folder-chat",
    "artifacts",
    "project-folders",
    "added-folders",
  ]);
  // Index 7 is the refused folder, whose " r\n" has been trimmed.
  assert.equal(composed[7]?.body, "r");
});

test("a section that says nothing or comes again is left out", () => {
  // The refused folder brings its own id, so it can clash with another section. The first one with
  // text wins: "who" beats "again", but a blank core leaves the id free and "again" stays.
  const refusedFolder = { id: "core", body: "again" };
  const sections = { core: "who", browser: " \n", refusedFolder };
  assert.deepEqual(composeOmbrelaySystemPrompt({ sections }), [{ id: "core", body: "who" }]);
  assert.deepEqual(composeOmbrelaySystemPrompt({ sections: { core: " ", refusedFolder } }), [
    refusedFolder,
  ]);
});

// Only an exact code counts: a region or capitals fall back to the unchosen text. The name
// "constructor" is one that every plain object inherits, so a careless lookup would find it.
for (const [locale, language] of [
  ["sv", "Swedish"],
  ["nb", "Norwegian Bokmål"],
  ["en", "English"],
  ["sv-SE", undefined],
  ["SV", undefined],
  ["constructor", undefined],
  [null, undefined],
] as const) {
  test(`the locale ${locale} asks for ${language ?? "the language the member writes in"}`, () => {
    const instruction = replyLanguageInstruction(locale);
    if (language) assert.ok(instruction.includes(` ${language},`), instruction);
    else assert.equal(instruction, PROMPT_SECTIONS["reply-language-unchosen"]);
    // The placeholder stands twice because only the first is filled; the second must come out
    // untouched.
    const [section] = composeOmbrelaySystemPrompt({
      sections: { replyLanguage: "{{instruction}} {{instruction}}" },
      locale,
    });
    assert.equal(section?.body, `${instruction} {{instruction}}`);
  });
}

test("the agent's own turns are known by its prompt or by the engine's facts behind it", () => {
  // Written out instead of imported, so that a change to the constant the code searches for fails
  // here.
  const facts = "Here is some useful information about the environment you are running in:\n<env>";
  // Only the first system text decides, so the agent's prompt in second place does not count. An
  // empty list is read as an empty text, which matches neither mark.
  for (const [system, isAgent] of [
    [[`${AGENT_PROMPT_START}\n\nmore`, "Instructions"], true],
    [[`A member's own prompt.\n\n${facts}\n  Platform: linux\n</env>`], true],
    [["Write a title."], false],
    [["Write a title.", AGENT_PROMPT_START], false],
    [[], false],
  ] as const) {
    assert.equal(isOmbrelayAgentRequest(system), isAgent, system[0]);
  }
});

test("every text is a file, and leaves open only what its reader fills in", () => {
  // Both lists are sorted because the folder's order and the table's differ. From sources, a
  // missing file already fails when the texts are loaded, so this mainly finds a file that no name
  // refers to.
  const files = readdirSync(join(import.meta.dirname, "sections")).sort();
  assert.deepEqual(files, SECTION_NAMES.map((name) => `${name}.md`).sort());
  const open = Object.entries(PROMPT_SECTIONS).flatMap(([name, text]) =>
    Array.from(text.matchAll(/\{\{(\w+)\}\}/g), ([, placeholder]) => `${name}: ${placeholder}`),
  );
  // A placeholder added to a text, or repeated in it, needs its own entry here.
  assert.deepEqual(open.sort(), [
    "added-folders: folders",
    "artifacts-publish: console",
    "artifacts: inbox",
    "artifacts: publish",
    "artifacts: scratch",
    "connect-disabled: discovery",
    "connect-sign-in: discovery",
    "missing-connectors: connectors",
    "project-folders: folders",
    "reply-language-chosen: language",
    "reply-language: instruction",
  ]);
});
