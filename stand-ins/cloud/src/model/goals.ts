/** How the model works on a goal whose objective is a list of orders, with ";" between them. */

const ROUND = /<system-reminder>Goal round (\d+) of \d+\..*? Goal: ("(?:[^"\\]|\\.)*")/;

/** For a round's message, that round's order; the last also finishes the goal. */
export function goalWordsIn(text: string): string | undefined {
  const [, round, objective] = ROUND.exec(text) ?? [];
  if (!objective) return undefined;
  const [order = "", ...later] = String(JSON.parse(objective))
    .split(";")
    .slice(Number(round) - 1);
  return later.length > 0 ? order.trim() : `${order}, then finish the goal`;
}
