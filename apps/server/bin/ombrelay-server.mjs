#!/usr/bin/env node
// npx and npm scripts find the pinned Node first; another one may be too old to run TypeScript.
if (Number(process.versions.node.split(".")[0]) < 24) {
  console.error(
    'ombrelay-server needs Node 24. Start it with "npx ombrelay-server" in the repository.',
  );
  process.exit(1);
}
await import("../src/cli.ts");
