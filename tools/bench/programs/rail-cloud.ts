// The stand-in cloud, with the given number of skills on its rail.
import { startCloud } from "cloud-stand-in";

const cloud = await startCloud();
const description = "Writes a document in the organisation's own form, with its headings. ".repeat(
  3,
);
const length = Number(process.argv[2]);
cloud.rail.setSkills(Array.from({ length }, (_, at) => ({ name: `skill-${at}`, description })));
process.once("disconnect", () => process.exit());
process.send?.(JSON.stringify(cloud));
