/*
 * Feeds one multipart body to readUploadForm in chunks of 1 to 39 bytes, so that boundaries,
 * headers and multi-byte characters are cut at many places, and compares the name and bytes that
 * come out.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { readUploadForm } from "./upload-form.ts";

test("a file's bytes and name survive wherever the body is cut into chunks", async () => {
  // Beginnings of the boundary, which the parser holds back at the end of a chunk.
  const content = "a\r\n--bound\r\r\n-\r\n--boundar!\r\n--bo".repeat(5);
  // In the name %22 and %0A must be decoded, while %41 stays as it is.
  const body = Buffer.from(
    `--boundary\r\nContent-Disposition: form-data; name="file"; filename="dir/%22å%22%0A%41.txt"\r\n\r\n${content}\r\n--boundary--\r\n`,
  );
  for (let size = 1; size < 40; size++) {
    const chunks = Array.from({ length: Math.ceil(body.length / size) }, (_, at) =>
      Uint8Array.from(body.subarray(at * size, (at + 1) * size)),
    );
    // The oddly cased content type must be accepted too.
    const request = new Request("http://localhost", {
      method: "POST",
      headers: { "content-type": "Multipart/Form-Data; boundary=boundary" },
      body: ReadableStream.from(chunks),
      duplex: "half",
    });
    const { file } = await readUploadForm(request, 10_000);
    const read = [file.name, Buffer.concat(file.chunks).toString()];
    assert.deepEqual(read, ['dir/"å"\n%41.txt', content], `chunks of ${size}`);
  }
});
