import type { SlashCommandLists } from '@velto/shared/protocol/sessions';
import { Folder, Sparkles, Terminal } from 'lucide-react';
import { useEffect, useState, type ReactNode } from 'react';
import { useTranslation } from 'react-i18next';
import { desktopApi } from '../../../lib/desktop-api.ts';
import { getPathBasename } from '../../../lib/platform.ts';
import type { FreeFormInputProps } from '../composer/composer-props.ts';
import { useChatConnection } from '../models/use-chat-connection.ts';
import { MODE_KEYS } from '../pickers/permission-modes.tsx';
import { addRecentWorkingDir, getRecentWorkingDirs } from '../working-directory/recent-working-dirs.ts';
import { useHomeDir } from '../working-directory/use-working-directory.ts';
import { deriveSortedRecent, shortenPath } from '../working-directory/working-directory.ts';
import type { InlineMenuContent, InlineMenuRow } from './InlineMenu.tsx';
import { compactCommand, modeCommands } from './slash-commands.tsx';

type Row = InlineMenuRow & { description?: string };

/** Asked at each opening, so that a command file that was just written is there. */
function useBackendCommands(isOpen: boolean, { sessionId, workspaceId, isEmptySession }: FreeFormInputProps) {
  const [lists, setLists] = useState<SlashCommandLists>({ slashCommands: [], skills: [] });
  useEffect(() => {
    if (!isOpen) return undefined;
    let isCurrent = true;
    const ask = async () => {
      if (sessionId && !isEmptySession) return desktopApi().getSessionSlashCommands(sessionId);
      return workspaceId ? desktopApi().getWorkspaceSlashCommands(workspaceId) : undefined;
    };
    ask().then(
      (answer) => isCurrent && answer && setLists(answer),
      (error: unknown) => console.warn("The agent's commands could not be listed:", error),
    );
    return () => {
      isCurrent = false;
    };
  }, [isOpen, sessionId, workspaceId, isEmptySession]);
  return lists;
}

/** The backend expands these when the message is sent. */
const backendRows = (names: string[], icon: ReactNode): Row[] =>
  [...new Set(names)]
    .filter((name) => name && name !== 'compact')
    .map((name) => ({ id: name, icon, label: `/${name}`, insert: `/${name} ` }));

/** 0 for a row whose id is typed in full, 1 for one whose name begins so, 2 for one that only has the word. */
function distance({ id, label }: Row, typed: string): number {
  if (id.toLowerCase() === typed) return 0;
  // Nobody sees a mode's id, and "/all" must not choose the one that asks nothing.
  const names = id in MODE_KEYS ? [label] : [id, label];
  return names.some((name) => name.toLowerCase().startsWith(typed)) ? 1 : 2;
}

/** The "/" menu. A word that matches nothing closes it, so that Enter sends. */
export function useInlineSlashCommand(query: string | undefined, props: FreeFormInputProps): InlineMenuContent | null {
  const { t } = useTranslation();
  const { slashCommands, skills } = useBackendCommands(query !== undefined, props);
  const provider = useChatConnection(props.currentConnection)?.providerType ?? 'anthropic';
  const homeDir = useHomeDir();
  if (query === undefined) return null;

  const { onPermissionModeChange, onWorkingDirectoryChange, workspaceId } = props;
  const modes = modeCommands(t).map((command) => ({
    ...command,
    isActive: command.id === props.permissionMode,
    run: () => onPermissionModeChange?.(command.id),
  }));
  const compact = { ...compactCommand(t), run: () => props.onSubmit('/compact') };
  const canCompact = !props.hideSend && !props.disableSend && !props.isEmptySession && provider !== 'cursor';
  const folders = deriveSortedRecent(getRecentWorkingDirs(workspaceId)).map((path) => ({
    id: path,
    icon: <Folder />,
    label: getPathBasename(path) || path,
    detail: shortenPath(path, homeDir),
    run() {
      addRecentWorkingDir(path, workspaceId);
      onWorkingDirectoryChange?.(path);
    },
  }));
  const commands = slashCommands.filter((name) => !skills.includes(name));
  const has = (text = '') => text.toLowerCase().includes(query.toLowerCase());
  const isNamed = ({ id, label }: Row) => has(id) || has(label);
  const all: [label: string, rows: Row[]][] = [
    [t('composer.modes'), onPermissionModeChange && !props.permissionModes ? modes : []],
    [t('composer.commands'), canCompact ? [compact] : []],
    // To other agents these would be mere words.
    [t('composer.agentCommands'), provider === 'anthropic' ? backendRows(commands, <Terminal />) : []],
    [t('composer.skills'), provider === 'anthropic' ? backendRows(skills, <Sparkles />) : []],
    [t('composer.recentFolders'), onWorkingDirectoryChange ? folders : []],
  ];
  // A word of a mode's description must not put that mode before the command which is being typed.
  const isAnyNamed = all.some(([, rows]) => rows.some(isNamed));
  const keeps = (row: Row) => (isAnyNamed ? isNamed(row) : has(row.description));
  const distanceOf = (row: Row) => distance(row, query.toLowerCase());
  const sections = all
    .map(([label, rows]) => ({
      id: label,
      label,
      rows: rows.filter(keeps).toSorted((a, b) => distanceOf(a) - distanceOf(b)),
    }))
    .filter(({ rows }) => rows.length > 0)
    .toSorted((a, b) => distanceOf(a.rows[0]!) - distanceOf(b.rows[0]!));
  const first = sections[0]?.rows[0];
  if (!first) return null;
  // "/context" would compact the conversation, as "Compact Context" has that word too, and "/edit" at a sentence's end
  // would change the mode. The agent's own "/context" may not be listed: an agent tells its commands once it runs.
  const startsUnselected = Boolean(first.run) && distanceOf(first) === 2;
  return { name: t('composer.commands'), sections, footer: t('composer.mentionHint'), width: 260, startsUnselected };
}
