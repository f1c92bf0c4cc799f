import type { Message } from '@velto/core/index';
import { describeFailure } from '@velto/shared/i18n/engine-text';
import { i18n } from '@velto/shared/i18n/instance';
import type { ShareResult } from '@velto/shared/protocol/sessions';
import { isSameMessage } from '../../../atoms/merge-messages.ts';
import { desktopApi } from '../../../lib/desktop-api.ts';
import { reportError } from '../../../lib/error-reporter.ts';
import { promptShare } from '../../ui/share-dialog.tsx';
import { toast } from '../../ui/toaster.tsx';

/** A window names some messages itself, and the server would leave those out of the share. */
async function storedIdsOf(sessionId: string, messages: Message[]): Promise<string[]> {
  const stored = (await desktopApi().getSessionMessages(sessionId))?.messages ?? [];
  const known = new Set(stored.map(({ id }) => id));
  return messages.map(
    (own) => (known.has(own.id) ? own : (stored.find((other) => isSameMessage(own, other)) ?? own)).id,
  );
}

/** Asks for a PIN and publishes these messages. Answers whether they are shared now. */
export async function shareMessages(sessionId: string, mode: 'selection' | 'single', messages: Message[]) {
  const options = messages.length > 0 && (await promptShare({ mode, count: messages.length }));
  if (!options) return false;
  try {
    const messageIds = await storedIdsOf(sessionId, messages);
    const command = { type: 'shareToViewer', options: { ...options, messageIds } } as const;
    const { success, url, error } = (await desktopApi().sessionCommand(sessionId, command)) as ShareResult;
    if (!success || !url) throw new Error(error ?? i18n.t('toast.unknownError'));
    const isCopied = await navigator.clipboard.writeText(url).then(
      () => true,
      () => false,
    );
    toast.success(i18n.t(isCopied ? 'toast.linkCopied' : 'chat.sharedBadge'), {
      description: url,
      action: { label: i18n.t('common.open'), onClick: () => void desktopApi().openUrl(url).catch(reportError) },
    });
    return true;
  } catch (failure) {
    toast.error(i18n.t('toast.failedToShare'), { description: describeFailure(failure) });
    return false;
  }
}
