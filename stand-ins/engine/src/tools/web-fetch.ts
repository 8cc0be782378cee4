import { z } from "zod";
import { defineTool } from "./define.ts";
import { htmlToText } from "./html-text.ts";

const DEFAULT_LIMIT_SECONDS = 30;
const MAX_LIMIT_SECONDS = 120;
const MAX_BYTES = 5_000_000;

export const createWebFetchTool = () =>
  defineTool({
    name: "webfetch",
    description: "Fetches a page or text from a web address. A page is answered as plain text.",
    input: z.object({
      url: z.string().describe("The whole address, with http or https"),
      format: z.enum(["text", "html"]).optional().describe("html answers a page as it is written"),
      timeout: z.number().min(1).max(MAX_LIMIT_SECONDS).optional().describe("Seconds to wait"),
    }),
    async run({ url, format = "text", timeout = DEFAULT_LIMIT_SECONDS }, context) {
      const address = URL.parse(url);
      if (address?.protocol !== "http:" && address?.protocol !== "https:") {
        throw new Error(`${url} is no web address: it must begin with http:// or https://.`);
      }
      await context.ask({
        permission: "webfetch",
        patterns: [url],
        always: [`${address.origin}/*`],
        metadata: { url },
      });
      const limit = AbortSignal.timeout(timeout * 1_000);
      const answer = await fetch(address, {
        headers: {
          accept: "text/html, text/plain, text/*;q=0.9, application/json;q=0.9, */*;q=0.1",
        },
        signal: AbortSignal.any([context.abort, limit]),
      });
      const type = answer.headers.get("content-type") ?? "text/plain";
      if (!answer.ok || !isText(type)) {
        await answer.body?.cancel();
        if (!answer.ok) throw new Error(`The address answered with status ${answer.status}.`);
        throw new Error(`The address answers ${type}, which is no text.`);
      }
      const text = await readBody(answer, type);
      const isPage = /html/i.test(type) && format === "text";
      const output = isPage ? htmlToText(text) : text;
      return { title: url, output: output || "(It is empty.)" };
    },
  });

const isText = (type: string) => /^text\/|[/+](json|xml|javascript|yaml)\b/i.test(type);

async function readBody(answer: Response, type: string) {
  const pieces: Uint8Array[] = [];
  let size = 0;
  for await (const piece of answer.body ?? []) {
    size += piece.length;
    if (size > MAX_BYTES) throw new Error(`The address answers more than ${MAX_BYTES} bytes.`);
    pieces.push(piece);
  }
  const bytes = Buffer.concat(pieces);
  const charset = /charset="?([\w-]+)/i.exec(type)?.[1];
  try {
    return new TextDecoder(charset).decode(bytes);
  } catch {
    return bytes.toString(); // a charset nobody knows
  }
}
