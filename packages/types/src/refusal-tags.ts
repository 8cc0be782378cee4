// How a refusal of the agent's file guards begins: the window counts such refusals by their tag and
// tells them in its own words.

/** The path lies outside what this chat may use. */
export const FOLDER_BOUNDARY_REFUSAL_TAG = "[outside-folders]";

/** The call would take a file away from a folder the member added, or write what they keep there. */
export const ADDED_FOLDER_KEPT_REFUSAL_TAG = "[added-folder-kept]";
