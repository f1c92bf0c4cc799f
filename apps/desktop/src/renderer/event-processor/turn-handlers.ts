/*
 * Computes the next session state for events that start, end or annotate a turn. Completion,
 * errors and interruption all pass through `ended`, which also removes messages with the role
 * `status`, so whatever should outlast the turn needs another role by then. Status and info events
 * leave the collected stream text as it is, while a start or an end of a turn drops it. Most
 * results are wrapped by `quiet`; an interruption builds its own, since it may hand text back to
 * the input.
 */
import type { Message } from '@velto/core/index';
import { endsRetry } from '@velto/core/message-rules';
import type { Session } from '../../shared/types.ts';
import { getOwnWords } from '../lib/sessions/message-badges.ts';
import { appendMessage, generateMessageId, mapMessages, quiet, settleOpenTools } from './helpers.ts';
import type { AgentEvent, AgentEventOf, ProcessResult, SessionState } from './types.ts';

/** The turn is over: nothing is processing, nothing streams, and what was announced won't happen any more. */
const ended = (session: Session): SessionState => ({
  session: {
    ...session,
    messages: session.messages.filter(({ role }) => role !== 'status'),
    isProcessing: false,
    currentStatus: undefined,
  },
  streaming: null,
});

/**
 * The stream is reset here, so that the first delta of this turn can't be joined to text left from
 * an earlier one.
 */
export const handleTurnStarted = ({ session }: SessionState, event: AgentEventOf<'turn_started'>): ProcessResult =>
  quiet({ session: { ...appendMessage(session, event.message), isProcessing: true }, streaming: null });

/**
 * `endsRetry` decides from the current status and the event whether the retry is over. Clearing
 * `currentStatus` is enough, because `handleStatus` writes a retry nowhere else. If nothing ends,
 * the same state object comes back.
 */
export function withoutRetryStatus(state: SessionState, event: AgentEvent): SessionState {
  if (!endsRetry(state.session.currentStatus, event)) return state;
  return { ...state, session: { ...state.session, currentStatus: undefined } };
}

/**
 * Usage and the unread mark are spread in only when the event has them, so the session's former
 * values stay otherwise. `hasUnread` is compared with `undefined` because `false` is a value to
 * apply.
 */
export function handleComplete({ session }: SessionState, event: AgentEventOf<'complete'>): ProcessResult {
  // What waits goes on waiting: after a plan or a question its turn is still to come.
  return quiet(
    ended({
      ...session,
      messages: settleOpenTools(session.messages, 'complete'),
      ...(event.tokenUsage && { tokenUsage: event.tokenUsage }),
      ...(event.hasUnread !== undefined && { hasUnread: event.hasUnread }),
    }),
  );
}

/**
 * The common end for both kinds of error. The fields of `error` are spread last and so win over
 * the defaults, and a timestamp that is missing or 0 becomes the current time.
 */
function endWithError(session: Session, error: Partial<Message>, timestamp?: number): ProcessResult {
  const messages = settleOpenTools(session.messages, 'error');
  const message: Message = {
    id: generateMessageId(),
    role: 'error',
    content: '',
    timestamp: timestamp || Date.now(),
    ...error,
  };
  // The new message passes the filter in `ended` because its role is `error`, not `status`.
  return quiet(ended({ ...session, messages: [...messages, message] }));
}

export const handleError = ({ session }: SessionState, event: AgentEventOf<'error'>): ProcessResult =>
  endWithError(session, { content: event.error, said: event.said }, event.timestamp);

export function handleTypedError({ session }: SessionState, event: AgentEventOf<'typed_error'>): ProcessResult {
  // With the title `Refused` and the message `No access` the content becomes `Refused: No access`;
  // without a title it is the message alone. The parts are also kept as separate fields.
  const { title, message, code, details, originalError, canRetry, actions, isUnexplained, said } = event.error;
  return endWithError(
    session,
    {
      content: title ? `${title}: ${message}` : message,
      errorCode: code,
      errorTitle: title,
      errorDetails: details,
      errorOriginal: originalError,
      errorCanRetry: canRetry,
      errorIsUnexplained: isUnexplained,
      errorActions: actions,
      said,
    },
    event.timestamp,
  );
}

export function handleStatus({ session, streaming }: SessionState, event: AgentEventOf<'status'>): ProcessResult {
  const { message, said, statusType } = event;
  // A retry lives in `currentStatus` only. Any other status is also appended as a message, which
  // stays until the turn ends or, for a compaction, until its completion rewrites it.
  if (statusType === 'retrying') {
    return quiet({ session: { ...session, currentStatus: { message, said, statusType } }, streaming });
  }
  const next = appendMessage(session, {
    id: generateMessageId(),
    role: 'status',
    content: message,
    said,
    timestamp: event.timestamp || Date.now(),
    statusType,
  });
  return quiet({ session: { ...next, currentStatus: { message, said, statusType } }, streaming });
}

export function handleInfo({ session, streaming }: SessionState, event: AgentEventOf<'info'>): ProcessResult {
  if (event.statusType === 'compaction_complete') {
    // The announcement is rewritten where it stands rather than followed by a second message. The
    // change of role to `info` matters: as a `status` message it would be filtered out at the end
    // of the turn.
    const messages = mapMessages(session.messages, (message) =>
      message.role === 'status' && message.statusType === 'compacting'
        ? {
            role: 'info',
            content: event.message,
            said: event.said,
            statusType: 'compaction_complete',
            infoLevel: event.level,
          }
        : null,
    );
    return quiet({ session: { ...session, messages, currentStatus: undefined }, streaming });
  }
  // Other notices are appended and leave `currentStatus` alone, so a status being shown goes on.
  const next = appendMessage(session, {
    id: generateMessageId(),
    role: 'info',
    content: event.message,
    said: event.said,
    timestamp: event.timestamp || Date.now(),
    infoLevel: event.level,
    statusType: event.statusType,
  });
  return quiet({ session: next, streaming });
}

/**
 * Takes out the notices with the status type `not_saved`, and touches neither the running turn nor
 * its stream.
 */
export const handleSavedAgain = ({ session, streaming }: SessionState): SessionState => ({
  session: { ...session, messages: session.messages.filter(({ statusType }) => statusType !== 'not_saved') },
  streaming,
});

/** The engine has dropped what waited, also where it gives no notice: at a second stop, or when a run gives up. */
export function handleInterrupted({ session }: SessionState, event: AgentEventOf<'interrupted'>): ProcessResult {
  const notice = event.message;
  // Queued messages leave the list here, which is why their attachments are collected below from
  // `session.messages` and not from `kept`.
  const kept = session.messages.filter(({ isQueued }) => !isQueued);
  // Assistant text that was still pending stays in the list, but no longer counts as pending or
  // streaming.
  const messages = mapMessages(settleOpenTools(kept, 'interrupted'), (message) =>
    message.role === 'assistant' && message.isPending ? { isPending: false, isStreaming: false } : null,
  );
  // Nothing is restored when the event says that the words are in the draft already. Otherwise the
  // queued texts `a` and `b` come back as one text with an empty line between them.
  const queued = event.areInDraft ? [] : (event.queuedMessages?.map(getOwnWords) ?? []);
  // A message that is still on its way to the engine keeps its files, and arrives with them.
  const attachments = session.messages.flatMap(({ isQueued, isPending, attachments: files }) =>
    isQueued && !isPending && files ? files : [],
  );
  return {
    state: ended({ ...session, messages: notice ? [...messages, notice] : messages }),
    effects: queued.length > 0 ? [{ type: 'restore_input', text: queued.join('\n\n'), attachments }] : [],
  };
}
