/*
 * Draws the app menu, the session list and the chat inside a phone frame. The list and the chat
 * are the real components, which read shared Jotai atoms, so the previews write their props into
 * those atoms in effects and pass on the rest. The phone's own props travel through each preview
 * to MobileWebUIFrame. The entries at the end share the stage, the phone controls and their notes
 * through constants.
 */
import type { PermissionMode } from '@velto/shared/permissions/mode-types';
import { useSetAtom } from 'jotai';
import { useEffect, useMemo } from 'react';
import type { Session } from '../../../../shared/types.ts';
import { sessionSearchTextAtom } from '../../../atoms/sessions/session-list.ts';
import { sessionOptionsAtom } from '../../../atoms/sessions/session-requests.ts';
import { initializeSessionsAtom } from '../../../atoms/sessions/sessions.ts';
import { MobileAppMenu } from '../../../components/app-shell/top-bar/MobileAppMenu.tsx';
import { ChatDisplay } from '../../../components/chat/ChatDisplay.tsx';
import { useSessionFolderEditing } from '../../../components/chat/session-menu/use-session-places.ts';
import { useListFilters } from '../../../components/session-list/filters/use-list-filters.tsx';
import { SessionList } from '../../../components/session-list/SessionList.tsx';
import { defaultSessionOptions } from '../../../lib/sessions/session-options.ts';
import { entry } from '../../registry/entry.ts';
import { SAMPLE_SESSION_ID } from '../../samples/composer.ts';
import { MOBILE_SESSIONS } from '../../samples/session-rows.ts';
import { phoneChat, sampleChat } from '../../samples/sessions.ts';
import { MobileWebUIFrame, type PhoneProps } from './phone-frame.tsx';

const AppMenuMobilePreview = (phone: PhoneProps) => (
  <MobileWebUIFrame {...phone}>
    <div className="border-line flex h-11 items-center border-b px-2">
      <MobileAppMenu />
    </div>
    <p className="text-faint p-4">
      Tap the Velto logo (top-left) to open the menu.
      <br />
      Settings & Help open as full-screen sub-pages in compact mode.
    </p>
  </MobileWebUIFrame>
);

interface ListProps extends PhoneProps {
  groupingMode: 'date' | 'status' | 'unread';
  searchActive: boolean;
  /**
   * Reaches the list just while searchActive is true; otherwise the text is kept in the control
   * without effect.
   */
  searchQuery: string;
  empty: boolean;
}

/**
 * A constant outside the component, so that the hook and the list get the same object on each
 * render rather than a new one that would look like a change.
 */
const ALL_SESSIONS = { kind: 'allSessions' } as const;

function SessionListMobilePreview({ groupingMode, searchActive, searchQuery, empty, ...phone }: ListProps) {
  const setSessions = useSetAtom(initializeSessionsAtom);
  // Runs after the first render and again when empty changes, replacing the sessions in the atom.
  useEffect(() => setSessions(empty ? [] : MOBILE_SESSIONS), [empty, setSessions]);
  const setSearchText = useSetAtom(sessionSearchTextAtom);
  // Null means that no search is open, while an empty string is an open search without text. With
  // searchActive on and no query the atom therefore holds '', not null.
  useEffect(() => setSearchText(searchActive ? searchQuery : null), [searchActive, searchQuery, setSearchText]);
  const { filters } = useListFilters(ALL_SESSIONS);
  const { menuOf } = useSessionFolderEditing();
  return (
    <MobileWebUIFrame {...phone}>
      <SessionList filter={ALL_SESSIONS} filters={filters} groupingMode={groupingMode} folderMenuOf={menuOf} />
    </MobileWebUIFrame>
  );
}

interface ChatProps extends PhoneProps {
  /**
   * Strings, because they are the option values of the control; MESSAGE_COUNTS turns them into
   * numbers.
   */
  messageCount: '1' | '5' | '20';
  streaming: boolean;
  permissionMode: PermissionMode;
}

/**
 * The key is the chosen option and the value is the count handed to phoneChat, so the two may
 * differ: '5' asks for 4.
 */
const MESSAGE_COUNTS = { 1: 1, 5: 4, 20: 20 };

/**
 * Builds the session for the chat preview. Both flags matter: isProcessing marks the session,
 * while isStreaming marks its last message.
 */
function buildMockSession(count: number, isProcessing: boolean): Session {
  const messages = phoneChat(count);
  // The assertion relies on phoneChat returning at least one message; the smallest count asked for
  // is 1.
  const last = messages.at(-1)!;
  // A reply can stream only if the thread ends with the assistant. If the user spoke last, the
  // messages stay as they are and just the session counts as processing.
  const isStreaming = isProcessing && last.role === 'assistant';
  // The with method copies the array and the spread copies the message, so the originals stay
  // intact for the next build. The text is cut in mid-sentence to look like a reply under way.
  return sampleChat(
    isStreaming ? messages.with(-1, { ...last, isStreaming, content: 'The keyboard shrinks the' }) : messages,
    isProcessing,
  );
}

function ChatDisplayMobilePreview({ messageCount, streaming, permissionMode, ...phone }: ChatProps) {
  // Memoized so that a change of device or permission mode keeps the same session object and
  // doesn't rebuild the conversation.
  const session = useMemo(() => buildMockSession(MESSAGE_COUNTS[messageCount], streaming), [messageCount, streaming]);
  const setOptions = useSetAtom(sessionOptionsAtom);
  // Replaces the whole map with one entry, so the options of other sessions are gone while this
  // preview is used. They apply to the session with the id SAMPLE_SESSION_ID.
  useEffect(
    () => setOptions(new Map([[SAMPLE_SESSION_ID, { ...defaultSessionOptions, permissionMode }]])),
    [permissionMode, setOptions],
  );
  return (
    <MobileWebUIFrame {...phone}>
      <ChatDisplay session={session} messagesLoading={false} onRetryMessagesLoad={() => undefined} />
    </MobileWebUIFrame>
  );
}

/**
 * The width of 480 leaves room for the widest preset, 412, yet keeps the stage narrow enough to
 * count as a phone.
 */
const PHONE_STAGE = { category: 'Mobile WebUI', layout: 'top', stageWidth: 480 } as const;
/**
 * Offers the presets alone. The 'custom' device is reached through the 'Custom size' variant,
 * which brings its own width and height.
 */
const PHONE = {
  device: {
    options: { 'iPhone 15 (390×844)': 'iphone-15', 'iPhone SE (375×667)': 'iphone-se', 'Pixel 8 (412×915)': 'pixel-8' },
  },
  showBezel: true,
} as const;
const PHONE_NOTES = { device: 'Phone preset for the frame.', showBezel: 'Show the iPhone-style bezel + status bar.' };

export const entries = [
  entry(AppMenuMobilePreview, {
    ...PHONE_STAGE,
    id: 'mobile-webui-app-menu',
    name: 'AppMenu (Mobile)',
    description: 'TopBar Velto-logo dropdown rendered in compact mode — Settings/Help submenus flatten.',
    controls: PHONE,
    notes: PHONE_NOTES,
    variants: {
      'iPhone 15 (default)': {},
      'iPhone SE (small)': { device: 'iphone-se' },
      'Custom size': { device: 'custom', width: 320, height: 568 },
      'No bezel': { showBezel: false },
    },
  }),
  entry(SessionListMobilePreview, {
    ...PHONE_STAGE,
    id: 'mobile-webui-session-list',
    name: 'SessionList (Mobile)',
    description: 'Production SessionList in compact mode with mock sessions across grouping modes.',
    controls: {
      ...PHONE,
      groupingMode: { options: { Date: 'date', Status: 'status', Unread: 'unread' } },
      searchActive: false,
      searchQuery: { value: '', placeholder: 'Search...' },
      empty: false,
    },
    notes: {
      ...PHONE_NOTES,
      groupingMode: 'How sessions are grouped.',
      searchActive: 'Activate the search header.',
      searchQuery: 'Search query text.',
      empty: 'Render an empty list to exercise the empty state.',
    },
    variants: {
      'Date grouping': {},
      'Status grouping': { groupingMode: 'status' },
      'Unread grouping': { groupingMode: 'unread' },
      'Search — partial match': { searchActive: true, searchQuery: 'mobile' },
      'Empty list': { empty: true },
    },
    // Gives the same list as the effect in the preview, so a component that fetches the sessions
    // doesn't overwrite an empty list with a full one, or the reverse.
    seed: ({ empty }, { mock }) => mock.answer({ getSessions: async () => (empty ? [] : MOBILE_SESSIONS) }),
  }),
  entry(ChatDisplayMobilePreview, {
    ...PHONE_STAGE,
    id: 'mobile-webui-chat-display',
    name: 'ChatDisplay (Mobile)',
    description: 'Production ChatDisplay in compact mode with hydrated mock conversation.',
    controls: {
      ...PHONE,
      messageCount: {
        options: { '1 (single user message)': '1', '5 (multi-turn thread)': '5', '20 (long, scroll test)': '20' },
        value: '5',
      },
      streaming: false,
      permissionMode: { options: { Explore: 'safe', Ask: 'ask', Execute: 'allow-all' }, value: 'ask' },
    },
    notes: {
      ...PHONE_NOTES,
      messageCount: 'How many messages to render.',
      streaming: 'Show the last assistant turn as still streaming.',
      permissionMode: 'Permission mode for the inline badge.',
    },
    variants: {
      'Single user message': { messageCount: '1' },
      'Multi-turn with code': {},
      'Streaming reply': { streaming: true },
      'Long thread (scroll)': { messageCount: '20' },
      'Explore mode': { permissionMode: 'safe' },
    },
  }),
];
