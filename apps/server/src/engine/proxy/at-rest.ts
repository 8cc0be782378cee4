// What the engine would say of a folder in which nothing has been done. A window asks this of every
// project, and the engine would start each project's connectors for it.
const AT_REST: Record<string, object> = {
  "GET session/status": {},
  "GET permission": [],
  "GET question": [],
};

/** Undefined for any request whose answer depends on the engine. `segments` are the path's. */
export const answerAtRest = (method: string, segments: readonly string[]) =>
  AT_REST[`${method} ${segments.join("/")}`];
