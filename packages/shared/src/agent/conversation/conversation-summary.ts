/*
 * Builds the prompt that asks for a summary of a conversation, and the block that carries a
 * finished summary into another session. The generator first picks the newest messages that fit,
 * then builds the prompt from their transcript and hands it to the completion function that the
 * caller supplies. The model call itself thus stays outside, and the other functions only work on
 * text.
 */
import type { RecoveryMessage } from '../backend/types.ts';

const MAX_MESSAGE_CHARS = 500;
const MAX_TRANSCRIPT_CHARS = 12_000;

interface TranscriptLimits {
  maxMessageChars?: number;
  maxTranscriptChars?: number;
}

export function buildConversationSummaryTranscript(messages: RecoveryMessage[], limits: TranscriptLimits = {}): string {
  const { maxMessageChars = MAX_MESSAGE_CHARS, maxTranscriptChars = MAX_TRANSCRIPT_CHARS } = limits;
  // Each message is cut before joining, the whole after it, so an overlong transcript loses its
  // end, not its beginning.
  return messages
    .map(({ type, content }) => `${type === 'user' ? 'User' : 'Assistant'}: ${content.slice(0, maxMessageChars)}`)
    .join('\n\n')
    .slice(0, maxTranscriptChars);
}

export function buildConversationSummaryPrompt(messages: RecoveryMessage[]): string | null {
  const transcript = buildConversationSummaryTranscript(messages);
  // Each message brings at least its label, so with the default limits only an empty list ends
  // here.
  if (!transcript) return null;
  return `Summarize this conversation concisely. Preserve: key decisions, ongoing tasks, technical context, and the user's current goal. Be specific, not generic.\n\n${transcript}`;
}

/** The last messages, as many as a transcript holds: a longer one would be cut before them, where the chat goes on. */
function latestOf(messages: RecoveryMessage[]): RecoveryMessage[] {
  let length = 0;
  const firstLeftOut = messages.findLastIndex((message) => {
    // Measured by the same function that renders it, so label and cut are included. A user message
    // of 500 characters or more counts 506 + 2 = 508, and 23 of them fit into 12,000. The last
    // message's separator is counted too, though the join adds none, so the estimate never falls
    // short.
    length += buildConversationSummaryTranscript([message]).length + '\n\n'.length;
    return length > MAX_TRANSCRIPT_CHARS;
  });
  return messages.slice(firstLeftOut + 1);
}

/** A failure of the completion reaches the caller. */
export async function generateConversationSummary(
  messages: RecoveryMessage[],
  complete: (prompt: string) => Promise<string | null>,
): Promise<string | null> {
  const prompt = buildConversationSummaryPrompt(latestOf(messages));
  // Without a prompt no completion is asked for; an empty answer becomes null as well.
  return (prompt && (await complete(prompt))) || null;
}

export function buildTransferredSessionContext(summary: string): string {
  return [
    '<transferred_session_context>',
    'This session continues a conversation that was carried over from another session. Summary of that conversation:',
    '',
    summary.trim(),
    '</transferred_session_context>',
  ].join('\n');
}
