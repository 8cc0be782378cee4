/** Bug reports and their files, held to the API's limits. */
import type { Members } from "../members.ts";
import { errorObject, jsonBodyOf, Refusal, type Service } from "../service.ts";

/**
 * Takes a report in one call and its files in later ones, which name the report by the id that the
 * first call returned. Reports go into the array that is passed in, so its owner sees them as they
 * arrive. All checks throw before anything is pushed, so refused input leaves the array and its
 * reports as they were.
 */
const MIB = 1024 * 1024;
/**
 * The types of one row share its count: a report takes five images of whatever formats, and one
 * video besides.
 */
const FILE_KINDS = [
  { types: /^image\/(png|jpeg|webp|gif)$/, maxBytes: 10 * MIB, perReport: 5 },
  { types: /^video\/(mp4|webm|quicktime)$/, maxBytes: 100 * MIB, perReport: 1 },
];

export type Report = {
  id: string;
  by: string;
  organization: string;
  kind: "bug" | "feature";
  summary: string;
  detail: string;
  context: Record<string, unknown>;
  /** The bytes are not kept. */
  files: { name: string; type: string; size: number }[];
};

export function createReports(members: Members, reports: Report[]): Service {
  return {
    // A report is shown as a whole on the page at "/", and a video is too large to copy.
    showsContent: false,
    errorBody: errorObject,
    endpoints: {
      async "POST /v1/bug-reports"(request) {
        const organization = members.requireOrganization(request, "x-brivane-org").id;
        const content = readContent(await jsonBodyOf(request));
        // Stays unique only while no report is taken out of the array.
        const id = `report-${reports.length + 1}`;
        reports.push({ id, by: members.check(request).sub, organization, ...content, files: [] });
        return Response.json({ id }, { status: 201 });
      },

      async "POST /v1/bug-reports/:id/attachments"(request, { id }) {
        members.requireOrganization(request, "x-brivane-org");
        const { sub } = members.check(request);
        // Somebody else's report gives the same 404 as one that doesn't exist.
        const report = reports.find((one) => one.id === id && one.by === sub);
        if (!report) throw new Refusal(404, "not_found", "You have sent no such report.");
        // A body that can't be read as a form becomes undefined, and a plain text field is a
        // string; both fail the File test and give a 400.
        const file = (await request.formData().catch(() => undefined))?.get("file");
        if (!(file instanceof File))
          throw invalid('The body must be a form with the field "file".');
        checkFile(file, report);
        report.files.push({ name: file.name, type: file.type, size: file.size });
        return Response.json({ id: `${id}-file-${report.files.length}` }, { status: 201 });
      },
    },
  };
}

const invalid = (message: string) => new Refusal(400, "invalid_request", message);

function readContent({ kind, summary, detail, context = {} }: Record<string, unknown>) {
  // Blank text is refused, but the limit counts the untrimmed length, so surrounding spaces use it
  // up.
  const isText = (value: unknown, limit: number) =>
    typeof value === "string" && value.trim() !== "" && value.length <= limit;
  if (kind !== "bug" && kind !== "feature") throw invalid('kind must be "bug" or "feature".');
  if (!isText(summary, 200)) throw invalid("summary must have 1 to 200 characters.");
  if (!isText(detail, 8000)) throw invalid("detail must have 1 to 8000 characters.");
  // Measures the context as JSON text, so keys, quotes and brackets count as well.
  if (JSON.stringify(context).length > 32_000) throw invalid("context is over 32000 characters.");
  return { kind, summary, detail, context } as Pick<
    Report,
    "kind" | "summary" | "detail" | "context"
  >;
}

function checkFile({ type, size }: File, { files }: Report) {
  const kind = FILE_KINDS.find(({ types }) => types.test(type));
  if (!kind) throw new Refusal(415, "unsupported_type", `A report takes no "${type}".`);
  if (size > kind.maxBytes) throw new Refusal(413, "file_too_large", "The file is too large.");
  // The new file isn't in the list yet, so with five images there the sixth is refused. A size of
  // exactly the limit still passes the check above.
  if (files.filter((file) => kind.types.test(file.type)).length >= kind.perReport) {
    throw new Refusal(409, "too_many_files", "The report has enough files of this kind.");
  }
}
