export { type Cloud, type CloudOptions, startCloud } from "./start-cloud.ts";
