/** The thread in which one `grep` call searches. */
import { readFile, stat } from "node:fs/promises";
import { relative, sep } from "node:path";
import { parentPort, workerData } from "node:worker_threads";
import picomatch from "picomatch";
import { filesBelow } from "./walk.ts";

const MAX_LINES = 200;
const MAX_LINE_LENGTH = 500;
const MAX_FILE_BYTES = 20_000_000;
const FILES_AT_ONCE = 16;

export type SearchJob = {
  root: string;
  isFile: boolean;
  include?: string;
  source: string;
  flags: string;
};
export type SearchAnswer = {
  files: { path: string; lines: { number: number; text: string }[] }[];
  count: number;
  isCut: boolean;
  tooLarge: string[];
};

// The one message that the thread sends. If search throws, nothing is posted: the rejected await
// reaches the parent as the worker's error event.
parentPort?.postMessage(await search(workerData));

async function search(job: SearchJob): Promise<SearchAnswer> {
  const expression = new RegExp(job.source, job.flags);
  const word = wordIn(job);
  const answer: SearchAnswer = { files: [], count: 0, isCut: false, tooLarge: [] };
  for await (const batch of batches(candidates(job))) {
    // Reads up to 16 files together. Promise.all keeps their order, so texts[at] belongs to the
    // path at the same place.
    const texts = await Promise.all(batch.map((path) => textOf(path, answer)));
    for (const [at, path] of batch.entries()) {
      const text = texts[at];
      // A cheap look at the whole text before it is split: without the plain word, no line can
      // match.
      if (!text?.includes(word)) continue;
      const lines: { number: number; text: string }[] = [];
      for (const [index, line] of text.split(/\r?\n/).entries()) {
        // The flags come from expressionOf, which lets only i, m and s through. With g or y, test
        // would keep a position from one line to the next and miss matches.
        if (!expression.test(line)) continue;
        // Checked before counting, so exactly 200 matches aren't reported as cut; it takes a
        // 201st.
        if (answer.count === MAX_LINES) {
          answer.isCut = true;
          break;
        }
        answer.count += 1;
        lines.push({ number: index + 1, text: line.slice(0, MAX_LINE_LENGTH) });
      }
      if (lines.length > 0) answer.files.push({ path, lines });
      if (answer.isCut) return answer;
    }
  }
  return answer;
}

/** What every match must hold, when the expression is a plain word. */
function wordIn({ source, flags }: SearchJob) {
  // `foo bar` is returned as it stands, while `foo.bar` isn't, as its dot matches other characters
  // too. With the flag i a match may differ in case, which includes wouldn't find.
  return !flags.includes("i") && /^[\w ]+$/.test(source) ? source : "";
}

async function* candidates({ root, isFile, include }: SearchJob): AsyncGenerator<string> {
  if (isFile) {
    yield root;
    return;
  }
  const wanted = include
    ? picomatch(include, { dot: true, noextglob: true, basename: !include.includes("/") })
    : () => true;
  for await (const file of filesBelow(root)) {
    if (wanted(relative(root, file).split(sep).join("/"))) yield file;
  }
}

async function* batches(files: AsyncIterable<string>) {
  let batch: string[] = [];
  for await (const file of files) {
    batch.push(file);
    if (batch.length < FILES_AT_ONCE) continue;
    yield batch;
    batch = [];
  }
  yield batch;
}

/** A file's text, or undefined for one that isn't text, is too large or can't be read. */
async function textOf(path: string, answer: SearchAnswer) {
  try {
    if ((await stat(path)).size > MAX_FILE_BYTES) {
      answer.tooLarge.push(path);
      return undefined;
    }
    const bytes = await readFile(path);
    return bytes.subarray(0, 8_192).includes(0) ? undefined : bytes.toString();
  } catch {
    return undefined;
  }
}
