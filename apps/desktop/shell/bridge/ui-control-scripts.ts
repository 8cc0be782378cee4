// The scripts that the UI-control bridge evaluates in the page. Each is a fixed text: a request's
// body enters only as a JSON string that the page parses, so it can never run as code.

const refuse = (error: string) => `return ${JSON.stringify({ ok: false, error })};`;

const requireText = (field: string, error: string) =>
  `if (typeof input?.${field} !== "string" || !input.${field}.trim()) ${refuse(error)}`;

const ENABLE = "await control.setEnabled?.(true);";
const REQUIRE_ID = requireText("id", "Missing Brivane Plenvo affordance id.");
const REQUIRE_ACTION_ID = requireText("actionId", "Missing Brivane Plenvo actionId.");

const SCRIPT_BY_ROUTE = {
  "GET /snapshot": `${ENABLE} return { ok: true, ...(await control.snapshot()) };`,
  "GET /actions": `${ENABLE} return { ok: true, actions: await control.listActions() };`,
  "GET /context": "return { ok: true, context: await control.context() };",
  "POST /query": `${REQUIRE_ID} return control.query(input);`,
  "POST /command": `${REQUIRE_ID} return control.command(input);`,
  "POST /execute": `${REQUIRE_ACTION_ID} ${ENABLE} return control.execute(input.actionId, input.args ?? {});`,
};

export type ControlRoute = keyof typeof SCRIPT_BY_ROUTE;

export const isControlRoute = (route: string): route is ControlRoute =>
  Object.hasOwn(SCRIPT_BY_ROUTE, route);

export const controlScript = (route: ControlRoute, body: unknown): string => `(async () => {
  const control = globalThis.__ombrelayControl;
  if (!control) ${refuse("Brivane Plenvo control surface is not available yet.")}
  const input = JSON.parse(${JSON.stringify(JSON.stringify(body ?? {}))});
  ${SCRIPT_BY_ROUTE[route]}
})()`;
