// A prompt is a list of named sections. These four operations make and change one, whatever it says.

export type InstructionSection = { id: string; body: string };
type Sections = readonly InstructionSection[];

export const createInstructionSection = (id: string, body: string): InstructionSection => ({
  id,
  body: body.trim(),
});

/** Keeps the first non-empty section of each id, in order. */
export function combineInstructionSections(
  ...groups: (InstructionSection | Sections | null | undefined)[]
): InstructionSection[] {
  const taken = new Map<string, InstructionSection>();
  for (const section of groups.flatMap((group) => group ?? [])) {
    if (section.body !== "" && !taken.has(section.id)) taken.set(section.id, section);
  }
  return [...taken.values()];
}

export const deleteInstructionSection = (sections: Sections, id: string) =>
  sections.filter((section) => section.id !== id);

/** Rewrites the section's text, and removes the section if the result is empty. */
export const expandInstructionSection = (
  sections: Sections,
  id: string,
  expand: (body: string) => string,
) =>
  sections.flatMap((section) => {
    if (section.id !== id) return [section];
    const expanded = createInstructionSection(id, expand(section.body));
    return expanded.body === "" ? [] : [expanded];
  });
