import type { Message } from '@velto/core/index';
import { beginsWithWordlessCommand } from '@velto/core/wordless-command';
import { findBlock, isBusy, settingsOf, type AirBlockSettings } from '@velto/shared/air/spec';
import type { FileAttachment } from '@velto/shared/config/types';
import { i18n } from '@velto/shared/i18n/instance';
import type { createStore } from 'jotai';
import { RESET } from 'jotai/utils';
import { cardKey, nextSettingsAtomFamily } from '../../../atoms/air.ts';
import { sessionAtomFamily } from '../../../atoms/sessions/sessions.ts';
import { desktopApi } from '../../../lib/desktop-api.ts';
import { queueDeparture } from '../../../lib/sessions/departures.ts';
import { isUnread } from '../../../lib/sessions/unread-request.ts';
import type { Card } from '../plane/cards.ts';
import type { AirOperations } from '../use-air-canvas.ts';
import { draftIdOf, isUnsent, showLeaving, storeFiles } from './node-input.ts';
import { messagesOfRun } from './use-block-turn.ts';

type Store = ReturnType<typeof createStore>;
type Air = Pick<
  AirOperations,
  'workspaceId' | 'canvasId' | 'getState' | 'updateBlock' | 'appendToGroup' | 'runBlock' | 'cancelBlock'
>;

const isOpenQuestion = (message: Message) => message.questionStatus === 'pending' && !isUnread(message);

/** By the chat itself: a question is seen before the canvas has heard that its block waits. */
function findQuestion(store: Store, { blocks }: Card) {
  for (const block of blocks.filter(({ status }) => isBusy(status))) {
    const { id: blockId, sessionId = '' } = block;
    // A run that begins anew still names the session of the last one, whose question was stopped with that.
    const messages = messagesOfRun(store.get(sessionAtomFamily(sessionId))?.messages ?? [], block);
    const question = messages.findLast(isOpenQuestion);
    if (question) return { blockId, sessionId, requestId: question.questionRequestId };
  }
  return undefined;
}

type OpenQuestion = NonNullable<ReturnType<typeof findQuestion>>;

/** Whether the message was the answer. */
async function answerQuestion(air: Air, question: OpenQuestion, text: string, files: readonly string[] = []) {
  // If the question were dismissed, the agent would go on by a guess before the command is run.
  if (beginsWithWordlessCommand(text)) {
    await air.cancelBlock(question.blockId);
    return false;
  }
  const answer = [text, ...files].filter(Boolean).join('\n');
  // Queued behind the question, it would wait for an answer that the user believes they have given.
  await desktopApi().answerQuestion(question.sessionId, answer, false, question.requestId);
  return true;
}

interface ChatTarget {
  card: Card;
  /** The chat's last block, which a first message fills. */
  lastId: string;
  /** Named in the message, or a new default would later send the conversation to another provider. */
  usualConnection?: string;
}

/** As its composer shows them. While the message waits, others may be chosen for the next one. */
function chosenSettings(store: Store, air: Air, { card, lastId, usualConnection }: ChatTarget): AirBlockSettings {
  const settings = settingsOf(findBlock(air.getState().canvas, lastId) ?? {});
  const llmConnection = settings.llmConnection ?? usualConnection;
  return { ...settings, llmConnection, ...store.get(nextSettingsAtomFamily(cardKey(card.id))) };
}

export async function sendToChat(
  store: Store,
  air: Air,
  target: ChatTarget,
  { text, attachments }: { text: string; attachments: readonly FileAttachment[] },
): Promise<void> {
  const { card, lastId } = target;
  const nextSettings = nextSettingsAtomFamily(cardKey(card.id));
  const chosen = store.get(nextSettings);
  const settings = chosenSettings(store, air, target);
  const question = findQuestion(store, card);
  const { earlier, depart } = queueDeparture(draftIdOf(card.id));
  const hide = attachments.length > 0 || earlier ? showLeaving(store, card.id, text, attachments) : undefined;
  const leave = () => {
    depart();
    hide?.();
  };
  try {
    const files = attachments.length > 0 ? await storeFiles(air, attachments) : undefined;
    await earlier;
    // While the files were stored, an earlier message may have answered it, or the agent have asked something else.
    const isOpen = question && findQuestion(store, card)?.requestId === question.requestId;
    if (isOpen && (await answerQuestion(air, question, text, files))) return;
    // A message that was sent before this one may have filled the first block meanwhile.
    const last = findBlock(air.getState().canvas, lastId);
    const isFresh = last !== undefined && isUnsent(last);
    if (isFresh) air.updateBlock(lastId, { ...settings, files }, null);
    const id = isFresh ? lastId : air.appendToGroup(card.id, text, settings, files);
    // Binned meanwhile. The message has to go back to its draft.
    if (!id) throw new Error(i18n.t('chat.sessionNotFound'));
    store.set(nextSettings, (known) => (known === chosen ? RESET : known));
    const running = air.runBlock(id, text);
    leave();
    await running;
  } finally {
    leave();
  }
}
