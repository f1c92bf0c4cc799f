import type { Message } from '@velto/core/index';
import { describeFailure } from '@velto/shared/i18n/engine-text';
import { i18n } from '@velto/shared/i18n/instance';
import type { SessionCommand, ShareOptions, ShareResult } from '@velto/shared/protocol/sessions';
import { isSameMessage } from '../../../atoms/sessions/merge-messages.ts';
import { desktopApi } from '../../../lib/desktop-api.ts';
import { promptShare, type SharePromptBase } from '../../ui/share-dialog.tsx';
import { showFailure } from '../../ui/show-failure.ts';
import { toast } from '../../ui/toaster.tsx';

const storedIds = new Map<string, string>();

/** The id under which a share knows a message of this window. */
export const sharedIdOf = (messageId: string): string => storedIds.get(messageId) ?? messageId;

/** A window names some messages itself, and the server would leave those out of the share. */
async function storedIdsOf(sessionId: string, messages: Message[]): Promise<string[]> {
  const stored = (await desktopApi().getSessionMessages(sessionId))?.messages ?? [];
  const known = new Set(stored.map(({ id }) => id));
  for (const own of messages.filter(({ id }) => !known.has(id))) {
    const same = stored.find((other) => isSameMessage(own, other));
    if (same) storedIds.set(own.id, same.id);
  }
  return messages.map(({ id }) => sharedIdOf(id));
}

export const openShareLink = (url: string): void => void desktopApi().openUrl(url).catch(showFailure);

/** The link is shown also when the clipboard refuses it. */
export async function copyShareLink(url: string): Promise<void> {
  const isCopied = await navigator.clipboard.writeText(url).then(
    () => true,
    () => false,
  );
  toast.success(i18n.t(isCopied ? 'toast.linkCopied' : 'chat.sharedBadge'), {
    description: url,
    action: { label: i18n.t('common.open'), onClick: () => openShareLink(url) },
  });
}

async function run(sessionId: string, command: SessionCommand, failureTitle: string): Promise<ShareResult> {
  const result = await desktopApi()
    .sessionCommand(sessionId, command)
    .then(
      (answer) => answer as ShareResult,
      (failure): ShareResult => ({ success: false, error: describeFailure(failure) }),
    );
  if (!result.success)
    toast.error(failureTitle, {
      description: describeFailure(result) ?? i18n.t('toast.unknownError'),
    });
  return result;
}

/** With `sessionIds` all those sessions become one transcript. */
export async function publish(sessionId: string, options: ShareOptions, sessionIds?: string[]): Promise<boolean> {
  const command: SessionCommand = sessionIds
    ? { type: 'shareChainToViewer', sessionIds, options }
    : { type: 'shareToViewer', options };
  const { success, url } = await run(sessionId, command, i18n.t('toast.failedToShare'));
  if (success && url) await copyShareLink(url);
  return success;
}

/** Asks for the PIN of a new share, once it is known that there is a place for it. */
export async function promptNewShare(sessionId: string, base?: SharePromptBase): Promise<ShareOptions | null> {
  // An older server doesn't know the question.
  const answer = await desktopApi()
    .sessionCommand(sessionId, { type: 'checkSharing' })
    .catch(() => undefined);
  const result = answer as ShareResult | undefined;
  if (result?.success !== false) return promptShare(base);
  toast.error(i18n.t('toast.failedToShare'), { description: describeFailure(result.error, result.said) });
  return null;
}

export async function shareChat(sessionId: string): Promise<void> {
  const options = await promptNewShare(sessionId);
  if (options) await publish(sessionId, options);
}

/** Asks for a PIN and publishes these messages. Answers whether they are shared now. */
export async function shareMessages(sessionId: string, mode: 'selection' | 'single', messages: Message[]) {
  const options = messages.length > 0 && (await promptNewShare(sessionId, { mode, count: messages.length }));
  if (!options) return false;
  const messageIds = await storedIdsOf(sessionId, messages).catch(showFailure);
  return messageIds ? publish(sessionId, { ...options, messageIds }) : false;
}

/** Asks for the PIN again: it is kept nowhere, and without one the link would show the chat to anybody. */
export async function updateShare(sessionId: string): Promise<void> {
  const options = await promptShare({ title: i18n.t('sessionMenu.updateShare') });
  if (!options) return;
  const { success } = await run(sessionId, { type: 'updateShare', options }, i18n.t('chat.failedToUpdateShare'));
  if (success) toast.success(i18n.t('chat.shareUpdated'));
}

export async function revokeShare(sessionId: string): Promise<void> {
  const { success } = await run(sessionId, { type: 'revokeShare' }, i18n.t('chat.failedToStopSharing'));
  if (success) toast.success(i18n.t('chat.sharingStopped'));
}
