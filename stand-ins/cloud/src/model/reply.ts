/**
 * The model behind the cloud when no other one is set: a few rules that look at the member's words
 * and at the offered tools, and go on from the tool results in the history.
 */
import { Refusal } from "../service.ts";
import { ABOUT_FILES, aboutAttachments, aboutImage, SHEET_LIST } from "./attachments.ts";
import { type ChatRequest, type Message, textsOf } from "./chat-request.ts";
import { goalWordsIn } from "./goals.ts";
import { interviewerAnswer } from "./interviewer.ts";
import { labelAnswer } from "./job-labels.ts";
import { withSkillOrders } from "./skill-drafts.ts";
import { examplesFor, type Step, stepsIn } from "./steps.ts";

export type Reply = {
  reasoning: string;
  text: string;
  call?: { name: string; arguments: string };
};

export function replyTo({ messages, tools = [] }: ChatRequest, effort: string): Reply {
  const offered = tools.map((tool) => tool?.function?.name ?? "");
  const ordersIn = (message: Message) =>
    goalWordsIn(textsOf(message).join("\n")) ?? wordsOf(message);
  const asked = messages.findLastIndex((one) => one.role === "user" && ordersIn(one) !== "");
  const words = messages[asked] ? ordersIn(messages[asked]) : "";
  if (offered.length === 0) {
    const forTheApp = labelAnswer(words) ?? interviewerAnswer(words);
    if (forTheApp) return say(forTheApp);
    const task = messages.filter(({ role }) => role === "system").flatMap(textsOf);
    if (task.some((text) => /\btitle\b/i.test(text))) return say(titleOf(words));
    if (task.some((text) => /\bsummary\b/i.test(text))) return say(summaryOf(messages));
    const seen = messages[asked] && aboutImage(messages[asked]);
    if (seen) return say(seen);
  }

  // For an error of the model API that quotes the member.
  const quoted = /^fail with (.+)/i.exec(words)?.[1];
  if (quoted) throw new Refusal(400, "invalid_request", `The model failed: ${quoted}`);

  if (/^(?:what (?:else )?can you do|help)\W*$/i.test(words)) return say(helpFor(offered));

  const answers = messages.slice(asked).filter(({ role }) => role === "tool");
  let plan = stepsIn(withSkillOrders(words, tools), offered);
  if (messages[asked] && plan.every((step) => typeof step === "string")) {
    const results = answers.map((answer) => textsOf(answer).join("\n"));
    const { orders, remarks } = aboutAttachments(messages[asked], results);
    if (orders.length > 0) plan = [...stepsIn(orders.join(" then "), offered), ...remarks];
    else if (remarks.length > 0) return say(remarks.join("\n\n"));
  }
  const steps = plan.filter((step) => typeof step !== "string");
  const remarks = plan.filter((step) => typeof step === "string");
  if (steps.length === 0) return say([...remarks, helpFor(offered)].join("\n\n"));

  // Each step makes one tool call, so the results since the member's message show how far it got.
  const done = answers.slice(0, steps.length).map((message, at) => {
    const answer = textsOf(message).join("\n").trim();
    return { step: steps[at]!, answer, isRefused: isRefusal(steps[at]!, answer) };
  });
  const left = steps.slice(done.length);
  const next = done.some(({ isRefused }) => isRefused) ? undefined : left[0];
  const thought = `${done.length} of ${steps.length} done. ${next ? `Next: ${next.now}.` : "Time to tell."}`;
  const reasoning = effort === "none" ? "" : thought;
  if (next) {
    const text = `${done.length === 0 ? "I'll" : "Now I'll"} ${next.now}.`;
    return { reasoning, text, call: { name: next.tool, arguments: JSON.stringify(next.args) } };
  }
  // A workbook's list of sheets is only the way to the first of them.
  const told = done
    .filter(({ step }, at) => at === done.length - 1 || !step.now.endsWith(SHEET_LIST))
    .map(tell);
  if (left.length > 0) told.push(`So I didn't ${left.map(({ now }) => now).join(" or ")}.`);
  return { reasoning, text: [...told, ...remarks].join("\n\n") };
}

const say = (text: string): Reply => ({ reasoning: "", text });

function tell({ step, answer, isRefused }: { step: Step; answer: string; isRefused: boolean }) {
  // The tag in front of a guard's sentence and the code line after a failure are for programs.
  const reason = answer.replace(/^\[[a-z-]+\] /, "").replace(CODE_LINE, "");
  if (isRefused) return `I couldn't ${step.now}: ${reason.replace(ORDERS_TO_MODEL, "")}`;
  return step.brings
    ? `I ${step.done}:\n\n\`\`\`\n${shortened(answer)}\n\`\`\``
    : `I ${step.done}.`;
}

const REFUSED =
  /^(?:\[[a-z-]+\] |[Ee]rror\b|E[A-Z]+: [a-z ]+, |The user (?:has|rejected)|The arguments of|\S+ doesn't exist)/;
const CODE_LINE = /\n\{"code":"\w+"[^\n]*\}$/;
const ORDERS_TO_MODEL = / Do not reach it .*/s;
const TROUBLE = /n't\b|\b(?:is|was) not\b|\bcannot\b|\bno such\b|refuse|reject|denied|failed/i;

/**
 * A refusal arrives as the tool's result, in plain words. A file's content must not be mistaken for
 * one.
 */
const isRefusal = ({ brings }: Step, answer: string) =>
  REFUSED.test(answer) || CODE_LINE.test(answer) || (!brings && TROUBLE.test(answer));

function shortened(answer: string) {
  const lines = answer.split("\n");
  const shown = lines.slice(0, 20).join("\n").slice(0, 2000);
  return shown.length < answer.length ? `${shown}\n…` : shown;
}

/** What engine and plugins put around the member's words: facts, notes, attached files. */
const AROUND = [
  /Here is some useful information about [^\n]*\n<env>[\s\S]*?<\/env>\n?(?:.+\n)*/g,
  /<system-reminder>[\s\S]*?(?:<\/system-reminder>|$)/g,
  /<file name=[\s\S]*?\n<\/file>/g,
  /^\(.* is attached but can't be shown here\.\)$/gm,
  ...ABOUT_FILES,
];

const wordsOf = (message: Message) =>
  AROUND.reduce((text, part) => text.replace(part, ""), textsOf(message).join("\n")).trim();

function titleOf(words: string) {
  const [first = ""] = words.split(/[,.;:!?]*(?:\s+then\b|[,.;:!?]\s|\n|$)/i, 1);
  const title = first.slice(0, 50).trim();
  return title.charAt(0).toUpperCase() + title.slice(1) || "New chat";
}

function summaryOf(messages: Message[]) {
  const asked = messages.filter(({ role }) => role === "user").map(wordsOf);
  return `The member asked, in this order:\n${asked.map((words) => `- ${words}`).join("\n")}`;
}

function helpFor(offered: string[]) {
  const examples = examplesFor(offered).map((example) => `- ${example}`);
  if (examples.length === 0) {
    return "I'm a small model with a few rules, and this chat offers me no tool that I know.";
  }
  return `I'm a small model with a few rules. Ask me, for example:\n\n${examples.join("\n")}\n\nJoin several with "then". Any other tool: call NAME with {"key": "value"}.`;
}
