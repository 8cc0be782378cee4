// A telemetry relay that takes everything or, with the argument "hangs", never answers.
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";

const hangs = process.argv[2] === "hangs";
const server = createServer((request, response) => {
  request.resume().once("end", () => hangs || response.end());
});
server.listen(0, "127.0.0.1", () => process.send?.((server.address() as AddressInfo).port));
process.once("disconnect", () => process.exit());
