/**
 * The keys of the settings document that the app keeps once for the computer. Every other key
 * belongs to a project's folder.
 */
export const OMBRELAY_APP_CONFIG_KEYS: readonly string[] = [
  "brivaneOrgId",
  "brivaneOrgAccount",
  "brivaneOrgIdByAccount",
  "brivaneOrgDropOut",
  "brivaneOrgNames",
  "desktopCloudSync",
  "cloudImports",
  "authorizedRoots",
  "brivaneReasoning",
  "brivaneModelFacts",
];
