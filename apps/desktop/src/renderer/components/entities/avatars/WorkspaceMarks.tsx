/*
 * Small marks that go with a workspace: its picture, the state of its remote server and a dot for
 * unread chats. The picture is hidden from screen readers, while the other two are images with a
 * translated label.
 */
import type { Workspace } from '@velto/shared/config/types';
import { Cloud, CloudOff } from 'lucide-react';
import { useTranslation } from 'react-i18next';
import { useWorkspaceIcon } from '../../../lib/icons/index.ts';
import { WorkspaceAvatar } from './WorkspaceAvatar.tsx';

/**
 * Since it is hidden, the workspace's name has to stand beside it as text. Without a workspace the
 * avatar gets no id and so no colour of its own.
 */
export function WorkspacePicture({ workspace, isLarge }: { workspace?: Workspace | null; isLarge?: boolean }) {
  const src = useWorkspaceIcon(workspace);
  return (
    <span aria-hidden className="flex shrink-0">
      <WorkspaceAvatar
        workspaceId={workspace?.id}
        workspaceName={workspace?.name}
        src={src}
        className={isLarge ? 'size-7 rounded-md' : 'size-5 rounded-sm'}
      />
    </span>
  );
}

/** Of a workspace on a remote server. `problemKey` tells why it can't be reached. */
export function RemoteMark({ problemKey, isChecking }: { problemKey?: string; isChecking?: boolean }) {
  // A problem outranks a check: with both given, the crossed-out cloud shows and nothing pulses.
  const { t } = useTranslation();
  const label = t(problemKey ?? 'workspace.remote');
  return (
    <span role="img" aria-label={label} title={label} className="flex shrink-0 [&>svg]:size-3.5">
      {problemKey ? (
        <CloudOff className="text-destructive-ink!" />
      ) : (
        <Cloud className={isChecking ? 'text-faint animate-pulse' : 'text-faint'} />
      )}
    </span>
  );
}

export function UnreadDot() {
  const { t } = useTranslation();
  return <span role="img" aria-label={t('workspace.hasUnread')} className="bg-accent size-1.5 shrink-0 rounded-full" />;
}
