/** A control sequence, a command to the terminal such as its title, or another escape. */
const ESCAPE_SEQUENCES =
  /\x1b(?:\[[0-?]*[ -/]*[@-~]|\][^\x07\x1b]*(?:\x07|\x1b\\)|[ -/]*[0-Z\\^-~])/g;

/** What a program wrote for a terminal, as plain text. */
export const withoutControlSequences = (text: string): string => text.replace(ESCAPE_SEQUENCES, "");
