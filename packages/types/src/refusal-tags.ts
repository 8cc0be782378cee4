// The tags that start the refusals of the agent's file guards. The window counts refusals by tag
// and shows its own wording.

/** The path lies outside what this chat may use. */
export const FOLDER_BOUNDARY_REFUSAL_TAG = "[outside-folders]";

/**
 * The call would delete or move a file in a folder that the member added, or write a protected
 * place there.
 */
export const ADDED_FOLDER_KEPT_REFUSAL_TAG = "[added-folder-kept]";
