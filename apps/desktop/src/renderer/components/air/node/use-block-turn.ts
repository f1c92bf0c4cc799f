import type { Message } from '@velto/core/index';
import { isBusy, type AirBlock } from '@velto/shared/air/spec';
import { groupMessagesByTurn, isAnswerNotice, type ActivityItem } from '@velto/ui';
import { useAtomValue } from 'jotai';
import { selectAtom } from 'jotai/utils';
import { useMemo } from 'react';
import { isSameList } from '@velto/shared/utils/same';
import { sessionAtomFamily } from '../../../atoms/sessions/sessions.ts';
import { useLoadedMessages } from '../../../hooks/use-loaded-messages.ts';

/** What a block's run did, is writing, or waits for. */
export interface BlockTurn {
  activities: ActivityItem[];
  /** The answer so far. It stays after the run, until the stored one is read. */
  liveText?: string;
  questions: Message[];
  /** The last of each kind. */
  plan?: Message;
  auth?: Message;
  /** The run waits for a yes to its plan. */
  isPlanOpen: boolean;
}

type RunSpan = Pick<AirBlock, 'status' | 'startedAt' | 'ranAt'> & { ms?: number };

/** The blocks of a chat share one session, so a block's messages are found by their time. */
export function messagesOfRun(messages: readonly Message[], { status, startedAt, ranAt, ms }: RunSpan): Message[] {
  if (isBusy(status)) {
    // By its first message: what streams after it is stamped by this machine's clock, which may not be the server's.
    const first = messages.findIndex(({ timestamp }) => startedAt !== undefined && timestamp >= startedAt);
    return first < 0 || status === 'queued' ? [] : messages.slice(first);
  }
  if (ranAt === undefined) return [];
  if (status === 'done' && ms !== undefined) {
    return messages.filter(({ timestamp }) => timestamp >= ranAt - ms && timestamp <= ranAt);
  }
  const isAsked = (message: Message) => message.role === 'user' && !isAnswerNotice(message, messages);
  // The last words of a run that was stopped can come after its end.
  const first = messages.findLastIndex((message) => isAsked(message) && message.timestamp <= ranAt);
  const next = messages.findIndex((message, index) => index > first && isAsked(message));
  return first < 0 ? [] : messages.slice(first, next < 0 ? undefined : next);
}

function turnOf(messages: Message[], status: AirBlock['status']): BlockTurn {
  const turns = groupMessagesByTurn(messages, { isSessionProcessing: isBusy(status) });
  const own = turns.filter((turn) => turn.type === 'assistant');
  const response = own.at(-1)?.response;
  const lastOf = (wanted: Message['role']) => messages.findLast(({ role }) => role === wanted);
  const hasEnded = ({ status: state, isBackground }: ActivityItem) =>
    state === 'running' && !isBusy(status) && !isBackground;
  return {
    activities: own
      .flatMap(({ activities }) => activities)
      .map((step) => (hasEnded(step) ? { ...step, status: 'completed' } : step)),
    liveText: response?.isPlan ? undefined : response?.text,
    // A plan that the run has ended with is its answer.
    plan: response?.isPlan && !isBusy(status) ? undefined : lastOf('plan'),
    isPlanOpen: response?.isPlan === true && status === 'awaiting-answer',
    questions: messages.filter(({ role }) => role === 'question-request'),
    auth: lastOf('auth-request'),
  };
}

/** Of a run that ended without an answer only the session tells. */
const hasNoAnswer = ({ status, ranAt }: AirBlock) => status !== 'done' && ranAt !== undefined;

/**
 * The session is loaded where it says more than the stored answer or `wantsSteps` is set, not for every card on screen.
 */
export function useBlockTurn(block: AirBlock, wantsSteps = false): BlockTurn {
  const { sessionId = '', status, startedAt, ranAt } = block;
  const ms = block.usage?.ms;
  const isNeeded = wantsSteps || isBusy(status) || hasNoAnswer(block);
  useLoadedMessages(isNeeded ? sessionId : undefined);
  const messagesAtom = useMemo(() => {
    const span = { status, startedAt, ranAt, ms };
    return selectAtom(
      sessionAtomFamily(sessionId),
      (session) => messagesOfRun(session?.messages ?? [], span),
      isSameList,
    );
  }, [sessionId, status, startedAt, ranAt, ms]);
  const messages = useAtomValue(messagesAtom);
  return useMemo(() => turnOf(messages, status), [messages, status]);
}
