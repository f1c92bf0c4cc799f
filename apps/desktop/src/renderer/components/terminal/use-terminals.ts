import { i18n } from '@velto/shared/i18n/instance';
import { useAtom } from 'jotai';
import { terminalsByWorkspaceAtom, type TerminalEntry } from '../../atoms/terminals.ts';
import { useActiveWorkspace, useAppShellContext } from '../../context/AppShellContext.tsx';
import { desktopApi } from '../../lib/desktop-api.ts';
import { confirm } from '../ui/confirm.ts';

function freeTitle(terminals: TerminalEntry[]): string {
  for (let number = 1; ; number++) {
    const candidate = i18n.t('terminal.numbered', { number });
    if (!terminals.some(({ title }) => title === candidate)) return candidate;
  }
}

const confirmEnd = (title: string): Promise<boolean> =>
  confirm({
    title: i18n.t('terminal.closeBusy', { name: title }),
    description: i18n.t('terminal.closeBusyBody'),
    confirmLabel: i18n.t('terminal.close'),
    destructive: true,
  });

/** The terminal records of the window's workspace. A shell starts when its record is first shown. */
export function useTerminals() {
  const workspaceId = useAppShellContext().activeWorkspaceId ?? '';
  const isWorkElsewhere = Boolean(useActiveWorkspace()?.remoteServer);
  const [byWorkspace, setByWorkspace] = useAtom(terminalsByWorkspaceAtom);
  const terminals = byWorkspace[workspaceId] ?? [];
  const change = (edit: (old: TerminalEntry[]) => TerminalEntry[]) =>
    setByWorkspace((all) => ({ ...all, [workspaceId]: edit(all[workspaceId] ?? []) }));
  return {
    terminals,
    /** It starts where the workspace's chats do. */
    async add(): Promise<string> {
      const settings = isWorkElsewhere ? undefined : await desktopApi().getWorkspaceSettings(workspaceId);
      const id = crypto.randomUUID();
      const cwd = settings?.workingDirectory ?? undefined;
      change((old) => [...old, { id, title: freeTitle(old), cwd, createdAt: Date.now() }]);
      return id;
    },
    /** Answers whether it is closed. The record goes last: without it a running shell could never be reached again. */
    async close({ id, title }: TerminalEntry): Promise<boolean> {
      if ((await desktopApi().isTerminalBusy(id)) && !(await confirmEnd(title))) return false;
      await desktopApi().killTerminal(id);
      change((old) => old.filter((terminal) => terminal.id !== id));
      return true;
    },
  };
}
