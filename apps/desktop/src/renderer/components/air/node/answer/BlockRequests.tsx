/*
 * Shows what a run asks of the user: its questions, a sign-in request and a plan, as useBlockTurn
 * has sorted them out of the session. A question that is pending while its block is busy gets a
 * QuestionCard, and one in another state becomes a PastQuestion with its answer. The plan card
 * stays after the decision, with accepting turned off by isPlanOpen, and its links open in the
 * same way as those of an answer.
 */
import type { Message } from '@velto/core/index';
import { isBusy, type AirBlock } from '@velto/shared/air/spec';
import { escapeToLine, ForeignText, PlanCard } from '@velto/ui';
import { MessageCircleQuestion } from 'lucide-react';
import { useTranslation } from 'react-i18next';
import { AuthRequestCard } from '../../../chat/messages/AuthRequestCard.tsx';
import { QuestionCard, useUnsentAnswer } from '../../../chat/messages/QuestionCard.tsx';
import { useAirActions } from '../../air-context.ts';
import { CONTROL_MARKS } from '../control-marks.ts';
import { draftIdOf } from '../node-input.ts';
import type { BlockTurn } from '../use-block-turn.ts';
import { useAnswerLinks } from './AirAnswer.tsx';

function PastQuestion({ message, blockId }: { message: Message; blockId: string }) {
  const { questionText, content, questionStatus, questionAnswer } = message;
  const { t } = useTranslation();
  // A canvas may have no groups at all, hence the default.
  const { groups = [] } = useAirActions().getState().canvas;
  // A block in a group shares the draft of that group, while a block outside one has a draft under
  // its own id.
  const chat = groups.find(({ blockIds }) => blockIds.includes(blockId));
  useUnsentAnswer(message, draftIdOf(chat?.id ?? blockId), false);
  // With || an empty questionText falls back to the content too.
  const question = escapeToLine(questionText || content);
  return (
    <div className="bg-fill-1 grid grid-cols-[auto_minmax(0,1fr)] items-center gap-x-2 rounded-lg px-3 py-2">
      <MessageCircleQuestion aria-hidden className="text-ghost size-3.5" />
      <p title={question} className="text-faint truncate">
        {question}
      </p>
      {/* Where the run was stopped or cut off, nobody has skipped it. */}
      {questionStatus !== 'pending' && (
        <ForeignText className="text-muted col-start-2">{questionAnswer || t('question.skipped')}</ForeignText>
      )}
    </div>
  );
}

/** What a run has stopped for. Its questions and its plan stay, as the record of their answers. */
export function BlockRequests({ block, turn }: { block: AirBlock; turn: BlockTurn }) {
  // A block without a permissionMode counts as 'safe', so its plan card says that accepting
  // switches the mode.
  const { id, sessionId = '', status, permissionMode = 'safe' } = block;
  const { acceptPlan } = useAirActions();
  const links = useAnswerLinks();
  const { questions, auth, plan, isPlanOpen } = turn;
  // An answer to the question of a stopped run would start a turn that no block shows.
  const isOpen = ({ questionStatus }: Message) => questionStatus === 'pending' && isBusy(status);
  // This return must stay below the hooks, since React needs them to run in the same order on each
  // render.
  if (questions.length === 0 && !auth && !plan) return null;
  return (
    <div {...CONTROL_MARKS} className="flex cursor-auto flex-col gap-3 *:my-0">
      {questions.map((message) =>
        isOpen(message) ? (
          <QuestionCard key={message.questionRequestId} message={message} sessionId={sessionId} />
        ) : (
          <PastQuestion key={message.questionRequestId} message={message} blockId={id} />
        ),
      )}
      {auth && (
        <AuthRequestCard
          key={auth.id}
          message={auth}
          sessionId={sessionId}
          isInteractive={status === 'awaiting-auth'}
        />
      )}
      {plan && (
        <PlanCard
          text={plan.content}
          messageId={plan.id}
          canAccept={isPlanOpen}
          switchesMode={permissionMode === 'safe'}
          onAccept={() => void acceptPlan(id, plan.id)}
          {...links}
        />
      )}
    </div>
  );
}
