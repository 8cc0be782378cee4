/*
 * Checks where the SDK's script lands: every page is spliced without its bar and must equal the
 * same page with the script in the bar's place.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { spliceSdk } from "./splice-sdk.ts";

// "|" marks where the SDK goes.
for (const page of [
  '<?xml?><!-- <head> --><!DOCTYPE html>\n<html a = ">" b=c\'d>\n<HEAD>|<title>',
  "\uFEFF|<p>",
  "| <!-- a --><p>",
  "<!doctype html>|<body><head>",
  "<html>| <header>",
  "<html>|<head a='>",
  "|<!doctype html",
  "|<!-- <head>",
]) {
  test(`the SDK's place in ${JSON.stringify(page)}`, () => {
    const expected = page.replace("|", '<script src="/a/sdk/v2.js"></script>');
    assert.equal(spliceSdk(page.replace("|", "")), expected);
  });
}
