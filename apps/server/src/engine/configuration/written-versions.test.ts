import assert from "node:assert/strict";
import { test } from "node:test";
import {
  keepWrittenEngineConfigs,
  noteWrittenEngineConfig,
  writtenEngineConfigs,
} from "./written-versions.ts";

const numbers = (from: number, to: number) =>
  Array.from({ length: to - from + 1 }, (_, at) => `${from + at}`);

test("no version is forgotten while any engine is still asked what it has read", () => {
  const file = "/engine/config.json";
  const write = (texts: string[]) => {
    for (const text of texts) noteWrittenEngineConfig(file, text);
  };
  write(numbers(1, 10));
  assert.deepEqual(writtenEngineConfigs(file), numbers(3, 10));

  const [first, second] = [keepWrittenEngineConfigs(file), keepWrittenEngineConfigs(file)];
  write(numbers(11, 100));
  first();
  first();
  write(["3"]);
  assert.deepEqual(writtenEngineConfigs(file), [...numbers(4, 100), "3"]);
  second();
  assert.deepEqual(writtenEngineConfigs(file), [...numbers(94, 100), "3"]);
});
