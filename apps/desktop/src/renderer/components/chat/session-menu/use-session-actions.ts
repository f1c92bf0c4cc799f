/*
 * Sends commands for one session through a shared helper and reports results as toasts. Flagging
 * and archiving take their texts and their opposite command from a table, wait for the answer and
 * then offer an undo. Moving a session and showing it in Finder say nothing on success. Rejected
 * commands end in `showFailure`, while `remove` hands its promise to the caller.
 */
import type { SessionCommand } from '@velto/shared/protocol/sessions';
import { useTranslation } from 'react-i18next';
import { useAppShellContext } from '../../../context/AppShellContext.tsx';
import { desktopApi } from '../../../lib/desktop-api.ts';
import { failWith, showFailure } from '../../ui/show-failure.ts';
import { toast } from '../../ui/toaster.tsx';

/**
 * The keys are sent as command types, so they must match the protocol. `opposite` is what undo
 * sends: after `archive` it is `unarchive`.
 */
const REVERSIBLE = {
  flag: { title: 'toast.sessionFlagged', description: 'toast.sessionFlaggedDesc', opposite: 'unflag' },
  unflag: { title: 'toast.sessionFlagRemoved', description: 'toast.sessionFlagRemovedDesc', opposite: 'flag' },
  archive: { title: 'toast.sessionArchived', description: 'toast.sessionArchivedDesc', opposite: 'unarchive' },
  unarchive: { title: 'toast.sessionRestored', description: 'toast.sessionRestoredDesc', opposite: 'archive' },
} as const;

interface Outcome {
  success?: boolean;
  title?: string;
  path?: string;
  error?: string;
}

/**
 * The cast checks nothing: the answer may be undefined and each field absent, so read it with
 * optional chaining.
 */
const ask = async (id: string, command: SessionCommand) =>
  (await desktopApi().sessionCommand(id, command)) as Outcome | undefined;
const send = (id: string, command: SessionCommand) => void ask(id, command).catch(showFailure);

/** What is done to one session from a list or a menu. A toast comes only once the server has done it. */
export function useSessionActions() {
  const { t } = useTranslation();
  const { onDeleteSession } = useAppShellContext();
  const change = async (id: string, type: keyof typeof REVERSIBLE) => {
    const { title, description, opposite } = REVERSIBLE[type];
    await ask(id, { type });
    // A rejected command skips this toast. Undo goes through `send`, so it shows no toast of its
    // own on success.
    toast(t(title), {
      description: t(description),
      action: { label: t('toast.undo'), onClick: () => send(id, { type: opposite }) },
    });
  };
  const refreshTitle = async (id: string) => {
    const result = await ask(id, { type: 'refreshTitle' });
    // A command can resolve and still have failed; then the answer itself is handed on as the
    // failure.
    if (result?.success) toast.success(t('toast.titleRefreshed'), { description: result.title });
    else failWith(t('toast.failedToRefreshTitle'))(result);
  };
  const copyPath = async (id: string) => {
    const path = (await ask(id, { type: 'copyPath' }))?.path;
    // Without a path the clipboard keeps what it had.
    if (!path) return;
    await navigator.clipboard.writeText(path);
    toast.success(t('toast.pathCopied'));
  };
  return {
    setFlagged: (id: string, isOn: boolean) => void change(id, isOn ? 'flag' : 'unflag').catch(showFailure),
    setArchived: (id: string, isOn: boolean) => void change(id, isOn ? 'archive' : 'unarchive').catch(showFailure),
    setFolder: (id: string, folderId: string | null) => send(id, { type: 'setFolderId', folderId }),
    setProject: (id: string, projectId: string | null) => send(id, { type: 'setProjectId', projectId }),
    showInFinder: (id: string) => send(id, { type: 'showInFinder' }),
    refreshTitle: (id: string) => void refreshTitle(id).catch(showFailure),
    copyPath: (id: string) => void copyPath(id).catch(showFailure),
    remove: async (id: string) => {
      if (await onDeleteSession(id)) toast(t('toast.sessionDeleted'));
    },
  };
}
