/*
 * Sends the commands that publish a session, update its share or revoke it, and tells the user in
 * a toast how they went. All three go through ask, which gives back the result on success and
 * undefined after showing an error, so the callers go on only if there is a result. Sharing first
 * prompts for options and ends by copying the new link.
 */
import type { SessionCommand, ShareOptions, ShareResult } from '@velto/shared/protocol/sessions';
import { useTranslation } from 'react-i18next';
import { desktopApi } from '../../../../lib/desktop-api.ts';
import { promptShare, type SharePromptBase } from '../../../ui/share-dialog.tsx';
import { toast } from '../../../ui/toaster.tsx';
import { showFailure } from '../../../window/show-failure.ts';

const openLink = (url: string) => void desktopApi().openUrl(url).catch(showFailure);

/** Publishing a session, and looking after its link. */
export function useSessionSharing(sessionId: string) {
  const { t } = useTranslation();
  const ask = async (command: SessionCommand, failureKey: string) => {
    const result = (await desktopApi().sessionCommand(sessionId, command)) as ShareResult | undefined;
    // An undefined result counts as a failure too, and its toast then has no description.
    if (result?.success) return result;
    toast.error(t(failureKey), { description: result?.error });
    return undefined;
  };
  const copyLink = async (url: string) => {
    const details = { description: url, action: { label: t('common.open'), onClick: () => openLink(url) } };
    // The chat is public by now, so its link is shown even when the clipboard refuses it.
    await navigator.clipboard.writeText(url).then(
      () => toast.success(t('toast.linkCopied'), details),
      () => toast(t('sessionMenu.shared'), details),
    );
  };
  const share = async (base?: SharePromptBase) => {
    const options = await promptShare(base);
    // If the prompt yields no options, nothing is sent and no message appears.
    const result = options && (await ask({ type: 'shareToViewer', options }, 'toast.failedToShare'));
    if (result?.url) await copyLink(result.url);
  };
  const updateShare = async (options?: ShareOptions) => {
    if (await ask({ type: 'updateShare', options }, 'chat.failedToUpdateShare')) toast.success(t('chat.shareUpdated'));
  };
  const revokeShare = async () => {
    if (await ask({ type: 'revokeShare' }, 'chat.failedToStopSharing')) toast.success(t('chat.sharingStopped'));
  };
  return { share, updateShare, revokeShare, copyLink, openLink };
}
