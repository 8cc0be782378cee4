import type { Members } from "./members.ts";
import { Refusal, type Service } from "./service.ts";

type PlatformEndpoint = (
  request: Request,
  params: Record<string, string>,
  organization: Members["organizations"][number],
) => Response | Promise<Response>;

/**
 * A service of the cloud platform API. Its paths ("GET /v1/things") stand under two bases, each
 * with a header of its own for the organisation; every call needs a member and an organisation.
 */
export function platformService(
  members: Members,
  endpoints: Record<string, PlatformEndpoint>,
): Service {
  const under = (base: string, header: string) =>
    Object.entries(endpoints).map(([key, endpoint]) => [
      key.replace(" ", ` ${base}`),
      (request: Request, params: Record<string, string>) => {
        members.check(request);
        checkAppLabel(request.headers.get("x-brivane-app"));
        const organization = members.organizationOf(request, header);
        if (!organization) throw new Refusal(400, "missing_org", "Choose an organisation first.");
        return endpoint(request, params, organization);
      },
    ]);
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
