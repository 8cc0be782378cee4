/*
 * Asks the model API for its models and sends one chat message to the first of them. A good answer
 * ends the check quietly; any other becomes a Problem with the API's own message, if it has one.
 */
import type { Cloud } from "cloud-stand-in";
import { Problem } from "./options.ts";

/** One short call to a real model, so that a wrong key shows now and not in the chat. */
export async function checkModel({ modelApi, accessToken }: Cloud) {
  const headers = { authorization: `Bearer ${accessToken}`, "content-type": "application/json" };
  const list = await fetch(`${modelApi}/models`, { headers });
  const { data } = (await list.json()) as { data: { id: string }[] };
  const messages = [{ role: "user", content: "Say yes." }];
  const body = JSON.stringify({ model: data[0]?.id, messages });
  const answer = await fetch(`${modelApi}/chat/completions`, { method: "POST", headers, body });
  if (answer.ok) return;
  const text = await answer.text();
  // The quotes are captured too, so that JSON.parse can undo the escapes.
  const said = /"message":\s*("(?:[^"\\]|\\.)*")/.exec(text)?.[1];
  const what = said ? JSON.parse(said) : `The model answers ${answer.status}: ${text}`;
  const settings = "STAND_IN_MODEL_URL, STAND_IN_MODEL and STAND_IN_MODEL_KEY";
  throw new Problem(`${what}\nThe settings ${settings} say which model answers.`);
}
