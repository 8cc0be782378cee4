// What the window sends: its own observation of the organisation's connections, and nothing else.
import * as z from "zod";
import { isAgentContextDiagnosticTextSafe, MAX_TEXT_LENGTH } from "./safe-text.ts";

const UNSAFE = "cannot contain controls, credentials, URLs, or absolute paths";

/** A text that passes the safe-text rule. Its length counts UTF-16 code units. */
export const safeString = (min = 0, max = MAX_TEXT_LENGTH, message = `diagnostic text ${UNSAFE}`) =>
  z
    .string()
    .refine(({ length }) => length >= min && length <= max, {
      error: `must have ${min} to ${max} characters`,
      abort: true,
    })
    .refine(isAgentContextDiagnosticTextSafe, message);

/** Adds an issue at the path unless the rule holds. */
export type Demand = (holds: boolean, message: string, ...path: (string | number)[]) => void;

/** Adds rules across fields, which are judged only once every field is valid by itself. */
export const withRules = <Schema extends z.ZodType>(
  schema: Schema,
  judge: (value: z.output<Schema>, demand: Demand) => void,
): Schema =>
  schema.superRefine((value, context) => {
    if (context.issues.length > 0) return;
    judge(value, (holds, message, ...path) => {
      if (!holds) context.addIssue({ code: "custom", message, path });
    });
  });

const probeSchema = withRules(
  z.strictObject({
    status: z.enum(["observed", "unavailable", "skipped"]),
    code: z
      .enum(["signed_out", "list_failed", "not_attempted", "remote_workspace_privacy"])
      .nullable(),
    totalCount: z.int().min(0).max(1_000_000),
    truncated: z.boolean(),
  }),
  ({ status, code, totalCount, truncated }, demand) => {
    if (status === "observed") {
      demand(code === null, "observed probes cannot have an error code", "code");
      return;
    }
    if (status === "unavailable") {
      demand(code === "list_failed", "unavailable probes require list_failed", "code");
    } else {
      demand(
        code !== null && code !== "list_failed",
        "skipped probes require a skipped code",
        "code",
      );
    }
    demand(
      totalCount === 0 && !truncated,
      "unobserved probes cannot report connection counts",
      "totalCount",
    );
  },
);

const connectionSchema = z.strictObject({
  id: safeString(1, 160, "connection IDs cannot contain credentials or token-shaped values").regex(
    /^[\w.:-]+$/,
  ),
  name: safeString(1, 160, `connection names ${UNSAFE}`).regex(
    /\S/,
    "connection names cannot be blank",
  ),
  credentialMode: z.enum(["shared", "per_member"]),
  connected: z.boolean(),
  connectedForMe: z.boolean(),
  needsReconnect: z.boolean(),
});

/** The report repeats these fields. */
export const observationSchema = z.strictObject({
  organizationConnectionsProbe: probeSchema,
  // The length is checked first, since judging a row's texts is the costly part.
  organizationConnections: z.array(z.unknown()).max(200).pipe(z.array(connectionSchema)),
});

export type AgentContextDiagnosticsRequest = z.output<typeof observationSchema>;

export function judgeObservation(
  observation: AgentContextDiagnosticsRequest,
  demand: Demand,
): void {
  const { status, totalCount, truncated } = observation.organizationConnectionsProbe;
  const rows = observation.organizationConnections.length;
  if (status !== "observed") {
    const message = "organization connection rows require an observed organization probe";
    demand(rows === 0, message, "organizationConnections");
    return;
  }
  const probe = "organizationConnectionsProbe";
  demand(
    totalCount >= rows,
    "observed totalCount cannot be smaller than the reported rows",
    probe,
    "totalCount",
  );
  demand(
    truncated === totalCount > rows,
    "truncated must describe whether observed rows were omitted",
    probe,
    "truncated",
  );
}

export const agentContextDiagnosticsRequestSchema = withRules(
  observationSchema,
  (request, demand) => {
    judgeObservation(request, demand);
    const ids = request.organizationConnections.map(({ id }) => id);
    for (const [index, id] of ids.entries()) {
      const message = "organization connection IDs must be unique";
      demand(ids.indexOf(id) === index, message, "organizationConnections", index, "id");
    }
  },
);
