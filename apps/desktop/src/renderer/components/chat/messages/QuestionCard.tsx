/*
 * Shows a question of the agent with its options and a text field, and sends the answer or a skip
 * to the desktop API. What is typed lives in a draft under its own key rather than in component
 * state, so `useUnsentAnswer` can still find it when the question closes. An answer sent from here
 * empties that draft first; whatever remains at closing moves to the composer, unless it is the
 * start of the answer that arrived.
 */
import type { Message } from '@velto/core/index';
import { ForeignText } from '@velto/ui';
import { useEffect, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { useAppShellContext } from '../../../context/AppShellContext.tsx';
import { useDraftText } from '../../../hooks/use-draft-text.ts';
import { desktopApi } from '../../../lib/desktop-api.ts';
import { dispatchFocusInputEvent } from '../../../lib/focus/focus-input.ts';
import { Button } from '../../ui/button.tsx';
import { Input } from '../../ui/input.tsx';
import { showFailure } from '../../ui/show-failure.ts';

/**
 * The card and `useUnsentAnswer` must use the same key. With no request id, message "q" has the
 * draft "answer-q".
 */
const answerDraftOf = ({ questionRequestId, id }: Message): string => `answer-${questionRequestId ?? id}`;

/** Who is writing an answer when the question is withdrawn, or answered elsewhere, goes on in the composer. */
export function useUnsentAnswer(message: Message, composerId: string, isOpen: boolean): void {
  const { getDraft, onInputChange, giveBackInput } = useAppShellContext();
  const { questionAnswer } = message;
  const draftId = answerDraftOf(message);
  useEffect(() => {
    // While the question is open there is nothing to do. The effect also runs on mount, so a
    // question that closed while its card was not shown gives its text back later.
    const text = isOpen ? '' : getDraft(draftId);
    if (!text) return;
    // Emptied before anything else: the effect runs again when a dependency changes, and would
    // otherwise hand over the same text twice.
    onInputChange(draftId, '');
    // Sent from another window, from which this one may lack the last letters.
    if (questionAnswer?.startsWith(text.trim())) return;
    // Reached when there is no answer, as after a withdrawal, or when the answer does not begin
    // with what was typed.
    giveBackInput(composerId, text);
    // The answer's field had the focus, and went with the question.
    if (document.activeElement === document.body) dispatchFocusInputEvent({ sessionId: composerId });
  }, [isOpen, questionAnswer, draftId, composerId, getDraft, onInputChange, giveBackInput]);
}

/** A question of the agent. It is answered here, in its own place in the conversation. */
export function QuestionCard({ message, sessionId }: { message: Message; sessionId: string }) {
  const { t } = useTranslation();
  const { questionOptions = [], questionStatus, questionAnswer, questionAllowFreeText } = message;
  const [text, setText] = useDraftText(answerDraftOf(message));
  // Closes the form at once, before the new status arrives, so that a second click cannot answer
  // again.
  const [isSent, setSent] = useState(false);
  // Takes the message's status and not `isOpen`, so that an answer still on its way does not count
  // as a closed question.
  useUnsentAnswer(message, sessionId, questionStatus === 'pending');
  const isOpen = questionStatus === 'pending' && !isSent;
  // The draft is cleared before the call, so the closing status finds nothing to move to the
  // composer. `text` keeps the value of this render, which the failure branch needs.
  const answer = (value: string, isCancelled = false) => {
    setSent(true);
    setText('');
    desktopApi()
      .answerQuestion(sessionId, value, isCancelled, message.questionRequestId)
      .catch((error: unknown) => {
        // The form opens again with what was typed, even if an option was clicked instead.
        setSent(false);
        setText(text);
        showFailure(error);
      });
  };
  // A skip is an empty value with the cancel flag set. The button stands beside the text field, or
  // below the options where free text is not allowed.
  const skip = (
    <Button type="button" variant="ghost" className="self-start" onClick={() => answer('', true)}>
      {t('question.skip')}
    </Button>
  );
  // Free text is allowed unless the flag is exactly `false`, so a message without the flag has the
  // field too. Once closed, the card shows the answer itself, or a general word if no answer text
  // is there.
  return (
    <section aria-label={t('question.title')} className="ring-line-strong my-4 rounded-lg p-4 ring-1 ring-inset">
      <ForeignText className="text-md block font-medium">{message.questionText || message.content}</ForeignText>
      {isOpen ? (
        <form
          tabIndex={-1}
          data-asks
          className="no-hasty-clicks mt-3 flex flex-col gap-2"
          onSubmit={(event) => {
            // Keeps the browser from submitting the form itself, which would load the page anew.
            event.preventDefault();
            // "  yes " is sent as "yes", and blanks alone send nothing.
            if (text.trim()) answer(text.trim());
          }}
        >
          {questionOptions.map((option) => (
            <Button
              key={option}
              type="button"
              variant="outline"
              className="h-auto min-h-[34px] justify-start py-1.5 text-left whitespace-normal"
              onClick={() => answer(option)}
            >
              <ForeignText>{option}</ForeignText>
            </Button>
          ))}
          {questionAllowFreeText !== false && (
            <div className="flex gap-2">
              <Input
                value={text}
                aria-label={t('question.answer')}
                placeholder={t('question.answer')}
                onChange={(event) => setText(event.target.value)}
              />
              <Button type="submit" disabled={!text.trim()}>
                {t('common.send')}
              </Button>
              {skip}
            </div>
          )}
          {questionAllowFreeText === false && skip}
        </form>
      ) : (
        <p className="text-muted mt-2">
          {questionAnswer ?? t(questionStatus === 'cancelled' ? 'question.skipped' : 'question.answered')}
        </p>
      )}
    </section>
  );
}
