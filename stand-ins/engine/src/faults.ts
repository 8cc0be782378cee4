/**
 * Misbehaviour on request, for tests and drills. `STAND_IN_FAULTS` holds a comma list of `name` or
 * `name=value`:
 *
 *     never-ready       never prints the ready line
 *     no-address        prints a ready line without an address
 *     starting=MS       answers 503 to everything for so long (5000)
 *     crash-after=MS    ends with exit code 1 so long after the ready line (0)
 *     ignore-stop       stays when it is asked to end
 *     slow=MS           waits before each answer (300)
 *     status=CODE       answers with this status (503)
 *     not-json          answers with a web page
 *     cut-events=MS     breaks each event stream off after so long (1000)
 *     foreign-skill     reports a skill from the member's home folder
 *     foreign-home      reports the member's home folder as its own
 *
 *     only=PATH         slow, status and not-json hold for paths that begin so
 *     times=N           and for the next N calls that they meet (1)
 */
const FAULTS = {
  "never-ready": 1,
  "no-address": 1,
  starting: 5_000,
  "crash-after": 0,
  "ignore-stop": 1,
  slow: 300,
  status: 503,
  "not-json": 1,
  "cut-events": 1_000,
  "foreign-skill": 1,
  "foreign-home": 1,
  times: 1,
};
type FaultName = keyof typeof FAULTS;
export type Faults = Partial<Record<FaultName, number>> & { only?: string };

const isFaultName = (name: string): name is FaultName => Object.hasOwn(FAULTS, name);

/** Names the engine doesn't know may be meant for another program that is given the same list. */
export function readFaults(text = "") {
  const faults: Faults = {};
  const unknown: string[] = [];
  for (const item of text.split(",").map((one) => one.trim())) {
    const [name = "", value] = item.split("=", 2);
    if (name === "only") faults.only = value;
    else if (isFaultName(name)) {
      const number = value === undefined ? FAULTS[name] : Number(value || "x");
      if (!Number.isInteger(number)) throw new Error(`"${item}" needs a whole number.`);
      faults[name] = number;
    } else if (name) unknown.push(item);
  }
  return { faults, unknown };
}
