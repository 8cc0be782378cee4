/** Lies beside the engine's runtime configuration file, and names every project's folders. */
export const PROJECT_FOLDERS_FILE = "project-folders.json";
