/*
 * Feeds made-up cloud answers to the translators of publish and withdraw, and compares the errors
 * that come out. The publish cases are rows of two tables, one for a page and one for a folder,
 * which a single loop turns into two tests. The withdraw test compares codes only.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { MIB } from "@ombrelay/foundation/values/amounts";
import { publishedFrom, withdrawFailure } from "./cloud-answers.ts";

/**
 * Has no `used`, so the row adds it: 1000 of 1024 MiB leaves 24 MiB, too little for these 30.
 */
const full = { error: "org_artifact_storage_full", limit: 1024 * MIB, size: 30 * MIB };
/**
 * One byte over: both sizes read as 25.0 MiB, so the sentence has to give the difference as well.
 */
const tooLarge = { error: "artifact_too_large", limit: 25 * MIB, size: 25 * MIB + 1 };

/**
 * A row without `details` still checks them: the error's `details` must then be undefined.
 */
type Case = [status: number, json: object | null, code: string, message: RegExp, details?: object];

/**
 * The first two rows show that a 201 alone is no success: a version given as text and a missing
 * body both throw. A 413 with a limit but no size gets a sentence without numbers. In the last row
 * the wait has seven digits, one more than is read, so the sentence falls back to a minute.
 */
const FOR_A_PAGE: Case[] = [
  [
    201,
    { id: "a", link: "b", access: "owner", version: "1" },
    "publish_failed",
    /does not understand/,
  ],
  [201, null, "publish_failed", /could not be published/],
  [400, { error: "missing_org" }, "missing_org", /Choose an organisation/],
  [404, {}, "artifacts_not_offered", /nothing was published/],
  [409, { id: "a" }, "artifact_exists", /already published/, { id: "a" }],
  [
    413,
    tooLarge,
    "artifact_too_large",
    /It is 25\.0 MiB, 1 byte more than the 25\.0 MiB/,
    { limit: 25 * MIB, size: 25 * MIB + 1 },
  ],
  [
    413,
    { limit: 9 },
    "artifact_too_large",
    /^The page is too large to publish\. Shrink/,
    { limit: 9 },
  ],
  [
    413,
    { ...full, used: 1000 * MIB },
    full.error,
    /together, and 24\.0 MiB is left; this/,
    { limit: full.limit, used: 1000 * MIB, size: full.size },
  ],
  [415, { message: "No." }, "unsupported_type", /Only an \.html/],
  [
    422,
    { error: "invalid_data_rules", issues: [{ path: "a.rule", message: "is wrong." }, {}] },
    "invalid_data_rules",
    /published\. a\.rule is wrong\. Fix/,
  ],
  [
    422,
    { error: "private_cannot_loosen", collections: ["votes"] },
    "private_cannot_loosen",
    /Private: votes\. Keep the rule "private" for it,/,
  ],
  [429, { message: "Try again in 1 second." }, "rate_limited", /in 1 second\.$/, { retryAfter: 1 }],
  [429, { message: "Try again in 1234567 seconds." }, "rate_limited", /in a minute\.$/],
];

/**
 * Here the cloud's own sentence is kept, except for `missing_org`, whose "Who?" must give way to
 * the app's sentence.
 */
const FOR_A_FOLDER: Case[] = [
  [415, { message: "No videos." }, "invalid_artifact", /^No videos\.$/],
  [
    413,
    { error: "too_many_files", message: "Too many.", limit: 3 },
    "too_many_files",
    /^Too many\.$/,
    { limit: 3 },
  ],
  [400, { error: "missing_org", message: "Who?" }, "missing_org", /Choose an organisation/],
];

for (const [isFolder, cases] of [
  [false, FOR_A_PAGE],
  [true, FOR_A_FOLDER],
] as const) {
  test(`the cloud's refusals of a ${isFolder ? "folder" : "page"} get a code, a sentence and only true numbers`, () => {
    for (const [status, json, code, message, details] of cases) {
      assert.throws(() => publishedFrom({ status, json }, isFolder), { code, message, details });
    }
  });
}

test("a refused withdraw gets a code of its own", () => {
  // There is no body, so the 400 can't be recognised as a missing organisation and ends like the
  // 500.
  const codes = [400, 401, 403, 404, 500].map(
    (status) => withdrawFailure({ status, json: null }).code,
  );
  assert.deepEqual(codes, [
    "withdraw_failed",
    "not_signed_in",
    "withdraw_denied",
    "artifact_not_found",
    "withdraw_failed",
  ]);
});
