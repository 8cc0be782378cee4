// Posts the page's own records to the local server, which decides whether they leave the computer.
import type { Server } from "./server.ts";

/** Nobody waits for a record, and a lost one is no error to show. */
const post = (server: Server, route: `POST /${string}`, record: object): void =>
  void server.ask(route, { records: [record] }).catch(() => {});

export const recordUsage = (server: Server, kind: string, value: string) =>
  post(server, "POST /app/usage/records", { kind, value });

export const recordScreen = (server: Server, record: object) =>
  post(server, "POST /app/telemetry/screens", record);
