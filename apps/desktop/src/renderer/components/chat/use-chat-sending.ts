import type { Message } from '@velto/core/index';
import { isFromUser } from '@velto/core/message-rules';
import { isWordlessCommand } from '@velto/core/wordless-command';
import { isAnswerNotice } from '@velto/ui';
import { useStore } from 'jotai';
import type { Session } from '../../../shared/types.ts';
import { sessionAtomFamily } from '../../atoms/sessions/sessions.ts';
import { useAppShellContext, type AppShellContextType } from '../../context/AppShellContext.tsx';
import { desktopApi } from '../../lib/desktop-api.ts';
import { getOwnWords } from '../../lib/sessions/message-badges.ts';
import { showFailure } from '../ui/show-failure.ts';
import { markSent } from './follow-ups/annotation-commands.ts';
import { collectPendingFollowUps, withFollowUps } from './follow-ups/follow-ups.ts';
import { useSteadyCallback } from './use-steady.ts';

type Outgoing = Parameters<AppShellContextType['onSendMessage']> extends [string, ...infer Rest] ? Rest : never;
export type SendMessage = (...message: Outgoing) => void;

/** The message that is being answered, or the notice that the agent goes on by itself. */
export const findTurnStart = (messages: readonly Message[]): Message | undefined =>
  messages.findLast(
    ({ role, isQueued, statusType }) => (role === 'user' && !isQueued) || statusType === 'unprompted_turn',
  );

/** Sending takes the waiting follow-ups along; stopping gives the last message back. */
export function useChatSending(
  { id, messages, isProcessing }: Session,
  onSent: () => void,
  sendElsewhere?: SendMessage,
) {
  const shell = useAppShellContext();
  const store = useStore();
  const submit: SendMessage = (typed, ...rest) => {
    // From the store: a note that was saved a moment ago has not been drawn yet.
    const followUps = isWordlessCommand(typed)
      ? []
      : collectPendingFollowUps(store.get(sessionAtomFamily(id))?.messages ?? []);
    const text = withFollowUps(typed, followUps);
    if (!text && !rest[0]?.length) return;
    if (sendElsewhere) sendElsewhere(text, ...rest);
    else void shell.onSendMessage(id, text, ...rest);
    markSent(id, followUps);
    onSent();
  };
  const stop = () => {
    if (!isProcessing) return;
    const start = findTurnStart(messages);
    const isOwn = start?.role === 'user' && isFromUser(start) && !isAnswerNotice(start, messages);
    const words = isOwn && getOwnWords(start.content);
    if (words) shell.giveBackInput(id, words);
    const seen = messages.findLast(({ role }) => role === 'user');
    // The agent works on, which nobody expects who has pressed Stop and left.
    desktopApi().cancelProcessing(id, false, seen?.id).catch(showFailure);
  };
  return { submit: useSteadyCallback(submit), stop: useSteadyCallback(stop) };
}
