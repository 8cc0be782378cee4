// What the support button gives the member: the references of the last errors they were shown, and
// the log as one file. The app sends neither anywhere.
import { join } from "node:path";
import { APP_IDENTITY } from "@ombrelay/foundation/build/build-identity";
import { explainFailure } from "@ombrelay/foundation/files/explain-failure";

const REFERENCE_LIMIT = 5;
const SUPPORT_LOG_NAME = APP_IDENTITY.supportLogName;

type Needs = {
  log: { exportTo(destination: string): Promise<unknown> };
  /** Where the log is saved. */
  folder(): string;
  writeClipboard(text: string): unknown;
  /** Shows a file in the system's file manager. */
  reveal(file: string): unknown;
  isTraceId(value: unknown): value is string;
  now?(): number;
};

export type SupportInfo = ReturnType<typeof createSupportInfo>;

export function createSupportInfo(needs: Needs) {
  const { now = Date.now } = needs;
  let newestFirst: readonly { reference: string; at: number }[] = [];

  const referenceLines = () =>
    newestFirst.map(({ reference, at }) => `${new Date(at).toISOString()}  ${reference}`);

  return {
    references: () => newestFirst,
    referenceLines,

    note(reference: unknown) {
      if (!needs.isTraceId(reference)) return;
      if (newestFirst.some((kept) => kept.reference === reference)) return;
      newestFirst = [{ reference, at: now() }, ...newestFirst].slice(0, REFERENCE_LIMIT);
    },

    /** The log comes first: when it cannot be saved, nothing is copied or shown. */
    async prepare() {
      const file = join(needs.folder(), SUPPORT_LOG_NAME);
      try {
        await needs.log.exportTo(file);
      } catch (error) {
        throw new Error(explainFailure(error), { cause: error });
      }
      const lines = referenceLines();
      if (lines.length > 0) await needs.writeClipboard(lines.join("\n"));
      await needs.reveal(file);
      return { references: lines.length };
    },
  };
}
