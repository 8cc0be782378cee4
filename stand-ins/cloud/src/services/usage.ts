/** The usage API. It adds up counts, and refuses any word that isn't on its own lists. */
import type { Members } from "../members.ts";
import { platformService } from "../platform.ts";
import { isJsonObject, type JsonObject, jsonBodyOf } from "../service.ts";
import { invalid, requireAnonymous } from "./telemetry.ts";

/**
 * Splits at line breaks too, so a list may run over several lines. The trim prevents an empty word
 * at either end, which would otherwise count as a listed one.
 */
const words = (text: string) => text.trim().split(/\s+/);

/**
 * Serves twice: as the role a post is counted under, and as the answers listed for `role_answer`.
 */
const ROLES = words(`leadership operations administration finance sales support marketing people
  legal consulting engineering product research other`);
const HOPES = words("write slides data research review email files automate code");
const JOBS = words(`write_document edit_text translate create_presentation create_visual data
  company_question research_topic explain_concept how_to brainstorm summarise review_document
  draft_email inbox calendar meeting_notes convert_files organise_files find_files automation code`);
/**
 * Joined with each job for `time_saved`, as in "translate:15m_to_30m". 22 jobs and 6 bands make
 * 132 values; a job added above brings its six along.
 */
const BANDS = words("none under_15m 15m_to_30m 30m_to_1h 1h_to_3h over_3h");
const FIRST_STEPS = words("app_opened sign_in_pressed create_account_pressed");

/**
 * The kinds of count and the values each may have. A Map finds nothing for a kind such as
 * "constructor", where a plain object would find its prototype's.
 */
const VALUES = new Map<unknown, unknown[]>(
  Object.entries({
    job: [...JOBS, "unclassified"],
    feature: words("skill connector file_made starter scheduled_task_created scheduled_run"),
    active_week: ["member"],
    active_month: ["member"],
    hope: HOPES,
    first_task: HOPES,
    role_answer: [...ROLES, "skipped"],
    step: words(`signed_in role_answered role_skipped hopes_answered hopes_skipped task_picked
      looked_around documents_added documents_not_now first_task_sent`),
    rating: ["up", "down"],
    rating_reason: words("wrong not_what_i_asked did_not_finish too_slow other"),
    time_saved: JOBS.flatMap((job) => BANDS.map((band) => `${job}:${band}`)),
  }),
);

export type UsageState = ReturnType<typeof createUsage>["state"];

export function createUsage(members: Members) {
  const state = {
    /** As they came, also those that were refused. */
    bodies: [] as JsonObject[],
    /** By "ROLE KIND VALUE", in which ROLE may be "no-role" or "signed-out". */
    sums: {} as Record<string, number>,
  };
  // A key seen for the first time starts at 0: counts of 3 and then 2 under one key make 5.
  const add = (key: string, count: number) => {
    state.sums[key] = (state.sums[key] ?? 0) + count;
  };

  async function read(request: Request) {
    const body = await jsonBodyOf(request);
    // Comes before the version check, so that a body with another listVersion is kept as well.
    state.bodies.push(body);
    if (body["listVersion"] !== 1) throw invalid("listVersion must be 1.");
    return body;
  }

  const service = platformService(
    members,
    {},
    {
      async "POST /v1/usage"(request) {
        members.organizationOf(request, "x-brivane-org");
        const { role, counts } = await read(request);
        // null is allowed and is counted as "no-role". A missing role is refused, since it turns
        // into the text "undefined", which is on no list.
        if (role !== null && !ROLES.includes(String(role))) throw invalid("The role is unknown.");
        // All entries are checked before the first is added, so a refused post leaves the sums
        // untouched.
        if (
          !Array.isArray(counts) ||
          counts.length < 1 ||
          counts.length > 200 ||
          !counts.every(isCount)
        ) {
          throw invalid("counts must be 1 to 200 counts of listed words.");
        }
        // With a role of null, `{ kind: "hope", value: "write", count: 3 }` adds 3 to "no-role
        // hope write".
        for (const { kind, value, count } of counts)
          add(`${role ?? "no-role"} ${kind} ${value}`, count);
        return new Response(null, { status: 204 });
      },

      async "POST /v1/usage/before-sign-in"(request) {
        // Read before the headers are checked, so a call that names its sender is refused and not
        // counted, but its body is still kept.
        const { steps } = await read(request);
        requireAnonymous(request);
        // An empty list passes and adds nothing. A step that stands twice in the list counts
        // twice.
        if (!Array.isArray(steps) || !steps.every((step) => FIRST_STEPS.includes(step))) {
          throw invalid("steps must be steps before the sign-in.");
        }
        for (const step of steps) add(`signed-out step ${step}`, 1);
        return new Response(null, { status: 204 });
      },
    },
  );
  return { service, state };
}

function isCount(entry: unknown): entry is { kind: string; value: string; count: number } {
  // Exactly three fields: with a fourth, a post could carry words that no list has. The checks
  // below then make sure that the three are the right ones.
  if (!isJsonObject(entry) || Object.keys(entry).length !== 3) return false;
  const { kind, value, count } = entry;
  // An unknown kind gives undefined and so false. isInteger turns down 1.5 and also the text "3",
  // which Number alone would let through.
  return Boolean(VALUES.get(kind)?.includes(value)) && Number.isInteger(count) && Number(count) > 0;
}
