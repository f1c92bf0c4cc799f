/*
 * Turns stored messages into tagged text blocks that can stand in a prompt. Each exported
 * formatter answers null for a missing or empty list, so a caller can drop the block. Otherwise it
 * narrows the list to its newest part and hands that to one shared transcript helper, which labels
 * and shortens the messages. Recovery and missed part are narrowed by a byte budget, the branch
 * seed by a count of messages.
 */
import type { RecoveryMessage } from '../backend/types.ts';

const RECOVERY_CHARS = 1000;
/** A whole long chat fits neither into a command line nor into what most models can read. */
const RECOVERY_BYTES = 80_000;
const SEED_CHARS = 1200;
const SEED_MESSAGES = 24;

/**
 * The marker comes on top of the limit: 1500 characters cut at 1000 give 1014.
 */
const cut = (text: string, max: number) => (text.length > max ? `${text.slice(0, max)}...[truncated]` : text);

const transcript = (messages: RecoveryMessage[], maxChars: number) =>
  messages
    .map(({ type, content }) => `[${type === 'user' ? 'User' : 'Assistant'}]: ${cut(content, maxChars)}`)
    .join('\n\n');

function latest(messages: RecoveryMessage[]): RecoveryMessage[] {
  let room = RECOVERY_BYTES;
  // Walks back from the newest message; the first that overdraws the budget is dropped with all
  // before it. ASCII messages cut to 1014 bytes leave room for 78. When all fit, the index is -1
  // and the slice starts at 0. Labels and blank lines are not counted.
  const tooEarly = messages.findLastIndex(({ content }) => {
    room -= Buffer.byteLength(cut(content, RECOVERY_CHARS));
    return room < 0;
  });
  return messages.slice(tooEarly + 1);
}

/** Stands directly in front of the user's message when the backend's own session can't be resumed. */
export function formatRecoveryContext(messages: RecoveryMessage[] | undefined): string | null {
  if (!messages?.length) return null;
  return [
    '<conversation_recovery>',
    'This session was interrupted and is being restored. Here is the recent conversation context:',
    '',
    transcript(latest(messages), RECOVERY_CHARS),
    '',
    'Please continue the conversation naturally from where we left off.',
    '</conversation_recovery>',
    '\n',
  ].join('\n');
}

export function formatBranchSeed(messages: RecoveryMessage[] | undefined): string | null {
  if (!messages?.length) return null;
  return [
    '<branch_seed_context>',
    'This is a branched conversation. The context below is the parent transcript up to the selected branch point.',
    'Ignore and do not assume any parent messages that came after this cutoff.',
    '',
    transcript(messages.slice(-SEED_MESSAGES), SEED_CHARS),
    '</branch_seed_context>',
  ].join('\n');
}

export function formatMissedPart(messages: RecoveryMessage[] | undefined): string | null {
  if (!messages?.length) return null;
  return [
    '<conversation_update>',
    'A part of this conversation took place elsewhere. What was said there:',
    '',
    transcript(latest(messages), RECOVERY_CHARS),
    '</conversation_update>',
  ].join('\n');
}
