/** The only route templates a screen record may name. */
export const SCREEN_TEMPLATES = [
  "/signin",
  "/session",
  "/session/:sessionId",
  "/workspace/:workspaceId/session",
  "/workspace/:workspaceId/session/:sessionId",
  "/workspace/:workspaceId/project",
  "/settings",
  "/workspace/:workspaceId/settings",
] as const;

export type ScreenTemplate = (typeof SCREEN_TEMPLATES)[number];

/**
 * Strict equality with a whole template, so the filled-in path "/session/abc" is refused while
 * "/session/:sessionId" passes, and a value of another type gives false.
 */
export const isScreenTemplate = (value: unknown): value is ScreenTemplate =>
  SCREEN_TEMPLATES.some((template) => template === value);
