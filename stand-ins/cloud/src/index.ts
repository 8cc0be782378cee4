export { sortFaults } from "./faults.ts";
export { readOtherModel, readTokenSeconds, UsageError } from "./settings.ts";
export { type Cloud, type CloudOptions, startCloud } from "./start-cloud.ts";
