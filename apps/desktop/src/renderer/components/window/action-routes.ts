/*
 * Carries out the actions that a route can name. The factory returns one async function: it
 * handles a new chat, a new source and copying itself, and looks up the rest in a table of
 * commands that need an id. `isFromLink` is passed down to the helpers, which then ask the user
 * first; deletions and the mode `allow-all` ask in any case. Failures reject, and the caller has
 * to show them.
 */
import { parsePermissionMode } from '@velto/shared/permissions/mode-types';
import type { createStore } from 'jotai';
import type { ParsedRoute } from '../../../shared/route-parser.ts';
import { sessionMetaMapAtom } from '../../atoms/sessions/sessions.ts';
import type { AppShellContextType } from '../../context/AppShellContext.tsx';
import type { NavigateOptions } from '../../context/NavigationContext.tsx';
import { desktopApi } from '../../lib/desktop-api.ts';
import {
  confirmAllowAll,
  confirmChatDeletion,
  confirmCopying,
  confirmFlag,
  confirmMode,
  confirmRename,
  confirmSignIn,
  confirmSourceDeletion,
} from './link-questions.tsx';
import { createChatStarter, type ChatStartShell } from './start-chat.ts';

type Store = ReturnType<typeof createStore>;
type Params = ParsedRoute['params'];

type ShellOperations = ChatStartShell & Pick<AppShellContextType, 'onDeleteSession' | 'openAddSource'>;

/**
 * Takes a getter and calls it at each use, because the handler outlives the single render whose
 * shell it would otherwise hold.
 */
export function createActionRouteHandler(store: Store, getShell: () => ShellOperations) {
  const startChat = createChatStarter(store, getShell);
  // `||` lets an empty name fall back to the id too, so a question always has something to call
  // the chat by.
  const nameOf = (sessionId: string): string => store.get(sessionMetaMapAtom).get(sessionId)?.name || sessionId;

  /** Always asks: a chat that this window doesn't know may be a full one of another workspace. */
  async function deleteSession(sessionId: string): Promise<void> {
    if (await confirmChatDeletion(nameOf(sessionId))) await getShell().onDeleteSession(sessionId, true);
  }

  async function deleteSource(slug: string): Promise<void> {
    if (await confirmSourceDeletion(slug)) await desktopApi().deleteSource(getShell().activeWorkspaceId, slug);
  }

  async function copy(text: string | undefined, isFromLink = false): Promise<void> {
    // Empty or missing text leaves the clipboard as it is. A text from a link is first put before
    // the user, since it would replace what they had copied.
    if (text && (!isFromLink || (await confirmCopying(text)))) await navigator.clipboard.writeText(text);
  }

  async function signIn(sourceSlug: string, isFromLink?: boolean): Promise<void> {
    if (isFromLink && !(await confirmSignIn(sourceSlug))) return;
    // A failed sign-in comes back as a result, not a rejection; throwing below brings it to the
    // caller like other failures.
    const { success, error } = await desktopApi().performOAuth({ sourceSlug });
    if (!success) throw new Error(error);
  }

  async function setMode(sessionId: string, text: string, isFromLink?: boolean): Promise<void> {
    const mode = parsePermissionMode(text);
    if (!mode) return console.warn('[Navigation] Invalid permission mode:', text);
    // At most one question is asked. `allow-all` gets its own, from a link or not; another mode
    // gets `confirmMode` from a link and none from within the app.
    if (mode === 'allow-all' && !(await confirmAllowAll(nameOf(sessionId)))) return;
    if (mode !== 'allow-all' && isFromLink && !(await confirmMode(nameOf(sessionId), mode))) return;
    await desktopApi().sessionCommand(sessionId, { type: 'setPermissionMode', mode });
  }

  async function setFlag(sessionId: string, type: 'flag' | 'unflag', isFromLink?: boolean): Promise<void> {
    if (isFromLink && !(await confirmFlag(nameOf(sessionId), type === 'flag'))) return;
    await desktopApi().sessionCommand(sessionId, { type });
  }

  async function rename(sessionId: string, name: string, isFromLink?: boolean): Promise<void> {
    if (isFromLink && !(await confirmRename(nameOf(sessionId), name))) return;
    await desktopApi().sessionCommand(sessionId, { type: 'rename', name });
  }

  // A rename without a name and a mode change without a mode do nothing.
  const commandsWithId: Record<string, (id: string, params: Params, isFromLink?: boolean) => unknown> = {
    'rename-session': (id, { name }, isFromLink) => (name ? rename(id, name, isFromLink) : undefined),
    'delete-session': (id) => deleteSession(id),
    'delete-source': (id) => deleteSource(id),
    // Here the id is the slug of a source, not a session.
    oauth: (id, _params, isFromLink) => signIn(id, isFromLink),
    'flag-session': (id, _params, isFromLink) => setFlag(id, 'flag', isFromLink),
    'unflag-session': (id, _params, isFromLink) => setFlag(id, 'unflag', isFromLink),
    'set-mode': (id, { mode }, isFromLink) => (mode ? setMode(id, mode, isFromLink) : undefined),
  };

  return async ({ name, id, params }: ParsedRoute, options: NavigateOptions = {}): Promise<void> => {
    if (name === 'new-session') return startChat(params, options);
    if (name === 'add-source') return getShell().openAddSource();
    if (name === 'copy') return copy(params.text, options.isFromLink);
    // `hasOwn` keeps inherited names such as `toString` from passing as commands. A known command
    // without an id ends silently.
    if (!Object.hasOwn(commandsWithId, name)) console.warn('[Navigation] Unknown action:', name);
    else if (id) await commandsWithId[name]?.(id, params, options.isFromLink);
    return undefined;
  };
}
