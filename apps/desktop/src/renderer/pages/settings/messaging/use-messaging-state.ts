import { useEffect } from 'react';
import { useAnswer } from '../../../hooks/use-answer.ts';
import { isWindowWorkspace } from '../../../lib/connection/window-workspace.ts';
import { desktopApi } from '../../../lib/desktop-api.ts';
import { onSettingsChange } from '../../../lib/settings-changes.ts';

async function read() {
  const api = desktopApi();
  const [{ runtime, platforms }, owners, pending, supergroup] = await Promise.all([
    api.getMessagingConfig(),
    api.getMessagingPlatformOwners('telegram'),
    api.getMessagingPendingSenders('telegram'),
    api.getMessagingSupergroup(),
  ]);
  // Until a mode is stored strangers can start nothing, although the gateway's own question answers "open".
  const accessMode = platforms.telegram?.accessMode ?? 'owner-only';
  return { runtime, telegram: { accessMode, owners, pending, supergroup } };
}

export type TelegramState = Awaited<ReturnType<typeof read>>['telegram'];

/** All that the page shows besides the bindings. Read as one, since a first pairing changes most of it at once. */
export function useMessagingState() {
  const answer = useAnswer(read);
  const { reload } = answer;
  useEffect(() => {
    const api = desktopApi();
    const follow = (workspaceId: string) => isWindowWorkspace(workspaceId) && reload();
    const stops = [
      api.onMessagingPlatformStatus(follow),
      api.onMessagingBindingChanged(follow),
      api.onMessagingPendingChanged(follow),
      api.onReconnected(reload),
      onSettingsChange(reload),
    ];
    return () => stops.forEach((stop) => stop());
  }, [reload]);
  // A later read that fails must not take away the page, and with it a dialog into which a token is being typed.
  return { ...answer, error: answer.value ? undefined : answer.error };
}
