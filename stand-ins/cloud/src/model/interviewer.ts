/** The model's part in the interview that writes a bug report: two questions, then a card. */
type Interview = {
  interview: { from: string; text: string }[];
  final: boolean;
  diagnostics?: string;
  attachments?: string[];
};

const QUESTIONS = ["What did you expect to happen?", "How often does this come up?"];

/** The interviewer's next answer as JSON, or undefined when the words are no interview. */
export function interviewerAnswer(words: string): string | undefined {
  const asked = readInterview(words);
  if (!asked) return undefined;
  const answers = asked.interview.filter(({ from }) => from === "member").map(({ text }) => text);
  const isTrouble = /error|crash|fail|n't start/i.test(answers.join("\n"));
  const question = QUESTIONS[Math.max(answers.length - 1, 0)];
  if (question && !asked.final && !/\bsend (it|now)\b/i.test(answers.at(-1) ?? "")) {
    const ask_diagnostics = isTrouble && !asked.diagnostics;
    return JSON.stringify({ ready: false, message: question, ask_diagnostics });
  }
  const attached = asked.attachments ? [`Attached: ${asked.attachments.join(", ")}`] : [];
  const texts = {
    summary: (answers[0] ?? "").trim().split("\n", 1)[0]!.slice(0, 200),
    detail: [...answers, ...attached].join("\n\n").slice(0, 8000),
  };
  return JSON.stringify({
    ready: true,
    message: "Here is your report.",
    ...texts,
    english: texts,
    diagnostics_useful: isTrouble,
  });
}

function readInterview(words: string): Interview | undefined {
  if (!words.startsWith('{"interview":[')) return undefined;
  try {
    return JSON.parse(words);
  } catch {
    return undefined;
  }
}
