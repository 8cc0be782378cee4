/*
 * Lets the model put questions to the member and turns the replies into text it can read. A call
 * passes a permission check, hands its questions to the `Questions` object given at creation and
 * waits there; `tell` then pairs each reply with its question by position.
 */
import { z } from "zod";
import type { Questions } from "../permissions/questions.ts";
import { defineTool } from "../tools/define.ts";

const input = z.object({
  questions: z
    .array(
      z.object({
        question: z.string().min(1),
        header: z.string().optional().describe("The question in a word or two"),
        options: z
          .array(z.object({ label: z.string(), description: z.string().optional() }))
          .optional()
          .describe("Answers to choose from; the member may always write another"),
        multiple: z.boolean().optional().describe("Whether several options may be chosen"),
      }),
    )
    .min(1),
});

export const createQuestionTool = (questions: Questions) =>
  defineTool({
    name: "question",
    description:
      "Asks the member one or more questions and waits for the answers. Use it when the work can't go on without them.",
    input,
    async run({ questions: asked }, context) {
      const names = asked.map(({ question }) => question);
      // Awaited before anything is put to the member, so a rejection here ends the call unasked.
      await context.ask({ permission: "question", patterns: ["*"], always: ["*"] });
      const answers = await questions.ask(asked, context);
      return { title: names.join(" "), output: tell(names, answers), metadata: { answers } };
    },
  });

/** One line a question, when there is an answer for each; else the answers as they came. */
function tell(questions: string[], answers: unknown) {
  // Pairing by position needs equal counts: two questions with one answer come back as plain JSON.
  if (!Array.isArray(answers) || answers.length !== questions.length) {
    return typeof answers === "string" ? answers : JSON.stringify(answers);
  }
  const lines = questions.map((question, at) => {
    const answer: unknown = answers[at];
    // An answer may itself be a list: "Which?" with ["a", "b"] becomes "Which? a, b".
    return `${question} ${Array.isArray(answer) ? answer.join(", ") : String(answer)}`;
  });
  return `The member answered:\n${lines.join("\n")}`;
}
