/*
 * Shows the agent's questions on one card and sends all answers together. QuestionCard holds an
 * Answer for each question, in the order of the request, and QuestionFields reports a whole new
 * Answer on each change. The reply turns these into one list of texts per question. Neither button
 * hides the card here; Conversation drops it when the request is no longer among the waiting ones.
 */
import { shownName, shownText } from "@ombrelay/types/shown-text";
import MessageCircleQuestion from "lucide-react/icons/message-circle-question-mark";
import { useState } from "react";
import { useApp } from "../../app/context.ts";
import type { Question, QuestionRequest } from "../../clients/engine-types.ts";
import { Button } from "../../ui/button.tsx";
import { Card } from "../../ui/layout.tsx";

/**
 * `chosen` holds labels just as the engine sent them, and `written` the field's raw text. For a
 * question with a single choice, at most one of the two is filled.
 */
type Answer = { chosen: string[]; written: string };

export function QuestionCard({
  request,
  projectId,
}: {
  request: QuestionRequest;
  projectId: string;
}) {
  const { server } = useApp();
  // The function runs on the first render only, so later renders don't wipe what was given.
  const [given, setGiven] = useState(() =>
    request.questions.map((): Answer => ({ chosen: [], written: "" })),
  );
  // Joins choices and text into one list: `chosen` ["Tea"] with `written` "  green " gives ["Tea",
  // "green"]. Text of spaces is trimmed to nothing, and the filter drops it.
  const answers = given.map(({ chosen, written }) => [...chosen, written.trim()].filter(Boolean));
  // One question without an answer keeps the Answer button disabled for the whole card.
  const isComplete = answers.every((answer) => answer.length > 0);
  const post = (verb: string, body: object) =>
    server.askEngine(projectId, `POST /question/${request.id}/${verb}`, body);

  const actions = (
    <>
      <Button onClick={() => post("reject", {})}>Dismiss</Button>
      <Button
        type="submit"
        look="primary"
        disabled={!isComplete}
        onClick={() => post("reply", { answers })}
      >
        Answer
      </Button>
    </>
  );
  // A change goes in by `given.with(at, answer)`, which copies the list with one entry replaced,
  // so React sees a new array and the other answers stay.
  return (
    // Enter in a field clicks the submit button.
    <form onSubmit={(event) => event.preventDefault()}>
      <Card title="The agent has a question" icon={MessageCircleQuestion} actions={actions}>
        {request.questions.map((question, at) => (
          <QuestionFields
            key={question.question}
            question={question}
            answer={given[at]!}
            onChange={(answer) => setGiven(given.with(at, answer))}
          />
        ))}
      </Card>
    </form>
  );
}

type FieldsProps = { question: Question; answer: Answer; onChange(answer: Answer): void };

function QuestionFields({
  question: { question, options = [], multiple },
  answer,
  onChange,
}: FieldsProps) {
  const { chosen, written } = answer;
  // With several choices allowed, ["a", "b"] becomes ["b"] on a click on "a", and ["a", "b", "c"]
  // on a click on "c". With a single choice `others` is empty, so the new label replaces the old
  // one, and the written text is cleared.
  function toggle(label: string) {
    const others = multiple ? chosen.filter((one) => one !== label) : [];
    onChange({
      chosen: chosen.includes(label) ? others : [...others, label],
      written: multiple ? written : "",
    });
  }
  // Labels are compared and sent in their raw form, and only the visible text goes through
  // shownName and shownText. Storing the shown form would answer with a label that the engine may
  // not have offered. Typing in the field drops the choice of a single-choice question.
  return (
    <fieldset className="question" aria-label={question}>
      <p>{shownText(question)}</p>
      {options.map(({ label, description }) => (
        <label key={label} className="line">
          <input
            type={multiple ? "checkbox" : "radio"}
            name={question}
            checked={chosen.includes(label)}
            onChange={() => toggle(label)}
          />
          <span>
            {shownName(label)} <span className="soft small">{shownText(description ?? "")}</span>
          </span>
        </label>
      ))}
      <input
        aria-label="Your answer"
        placeholder={options.length > 0 ? "Something else…" : "Your answer"}
        value={written}
        onChange={({ target }) =>
          onChange({ chosen: multiple ? chosen : [], written: target.value })
        }
      />
    </fieldset>
  );
}
