import type { Members, Organization } from "./members.ts";
import { type Endpoint, Refusal, type Service } from "./service.ts";

type PlatformEndpoint = (
  request: Request,
  params: Record<string, string>,
  organization: Organization,
) => Response | Promise<Response>;

/**
 * A service of the cloud platform API. Its paths ("GET /v1/things") stand under two bases, each
 * with a header of its own for the organisation. Every call of `endpoints` needs a member and an
 * organisation; those of `unscoped` check what they need themselves.
 */
export function platformService(
  members: Members,
  endpoints: Record<string, PlatformEndpoint>,
  unscoped: Record<string, Endpoint> = {},
): Service {
  const under = (base: string, header: string) => {
    const scoped = Object.entries(endpoints).map(([key, endpoint]): [string, Endpoint] => [
      key,
      (request, params) => endpoint(request, params, members.requireOrganization(request, header)),
    ]);
    return [...scoped, ...Object.entries(unscoped)].map(([key, endpoint]): [string, Endpoint] => [
      key.replace(" ", ` ${base}`),
      (request, params) => {
        checkAppLabel(request.headers.get("x-brivane-app"));
        return endpoint(request, params);
      },
    ]);
  };
  return {
    showsContent: true,
    errorBody: ({ code, message, details }, reference) => ({
      error: code,
      message,
      reference,
      ...details,
    }),
    endpoints: Object.fromEntries([
      ...under("/api/vantor", "x-ombrelay-org-id"),
      ...under("", "x-brivane-org"),
    ]),
  };
}

function checkAppLabel(label: string | null) {
  if (label === null || /^(normal|beta)\/\S+ (darwin|windows|linux)$/.test(label)) return;
  throw new Refusal(400, "invalid_app_label", `"${label}" is no label of the app.`);
}
