import type { Message } from '@velto/core/index';
import type { PermissionMode } from '@velto/shared/permissions/mode-types';
import { useSetAtom } from 'jotai';
import { useEffect, useMemo } from 'react';
import type { Session } from '../../../../shared/types.ts';
import { sessionSearchTextAtom } from '../../../atoms/session-list.ts';
import { sessionOptionsAtom } from '../../../atoms/session-requests.ts';
import { useListFilters } from '../../../components/app-shell/session-list/filters/use-list-filters.tsx';
import { SessionList } from '../../../components/app-shell/session-list/SessionList.tsx';
import { useSessionFolderEditing } from '../../../components/app-shell/session-list/use-session-places.ts';
import { MobileAppMenu } from '../../../components/app-shell/top-bar/MobileAppMenu.tsx';
import { ChatDisplay } from '../../../components/chat/ChatDisplay.tsx';
import { defaultSessionOptions } from '../../../lib/sessions/session-options.ts';
import { entry } from '../../registry/entry.ts';
import { longChat } from '../../samples/sessions.ts';
import { PLAYGROUND_WORKSPACE } from '../../samples/workspace.ts';
import { MobileWebUIFrame, type PhoneProps } from './phone-frame.tsx';

const AppMenuMobilePreview = (phone: PhoneProps) => (
  <MobileWebUIFrame {...phone}>
    <div className="border-line flex h-11 items-center border-b px-2">
      <MobileAppMenu />
    </div>
    <p className="text-faint p-4">Tap the Velto logo (top-left) to open the menu.</p>
  </MobileWebUIFrame>
);

interface ListProps extends PhoneProps {
  groupingMode: 'date' | 'status' | 'unread';
  searchActive: boolean;
  searchQuery: string;
  /** Read when the stage is seeded. */
  empty: boolean;
}

const ALL_SESSIONS = { kind: 'allSessions' } as const;

function SessionListMobilePreview({ groupingMode, searchActive, searchQuery, ...phone }: ListProps) {
  const setSearchText = useSetAtom(sessionSearchTextAtom);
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
  messageCount: '1' | '5' | '20';
  streaming: boolean;
  permissionMode: PermissionMode;
}

const CHAT_ID = 'mobile-chat-demo';
const MESSAGE_COUNTS = { 1: 1, 5: 4, 20: 20 };

function buildMockSession(count: number, isProcessing: boolean): Session {
  const spoken = longChat(10).filter(
    ({ role, isIntermediate }) => role === 'user' || (role === 'assistant' && !isIntermediate),
  );
  const messages = spoken.slice(0, count).map((message, index): Message => {
    const isStreaming = isProcessing && index === count - 1 && message.role === 'assistant';
    return { ...message, isStreaming };
  });
  const { id: workspaceId, name: workspaceName } = PLAYGROUND_WORKSPACE;
  return { id: CHAT_ID, workspaceId, workspaceName, messages, isProcessing, lastMessageAt: Date.now() };
}

function ChatDisplayMobilePreview({ messageCount, streaming, permissionMode, ...phone }: ChatProps) {
  const session = useMemo(() => buildMockSession(MESSAGE_COUNTS[messageCount], streaming), [messageCount, streaming]);
  const setOptions = useSetAtom(sessionOptionsAtom);
  useEffect(
    () => setOptions(new Map([[CHAT_ID, { ...defaultSessionOptions, permissionMode }]])),
    [permissionMode, setOptions],
  );
  return (
    <MobileWebUIFrame {...phone}>
      <ChatDisplay session={session} messagesLoading={false} onRetryMessagesLoad={() => undefined} />
    </MobileWebUIFrame>
  );
}

const PHONE_STAGE = { category: 'Mobile WebUI', layout: 'top', stageWidth: 480 } as const;
const PHONE = { device: { options: ['iphone-15', 'iphone-se', 'pixel-8'] }, showBezel: true } as const;

export const entries = [
  entry(AppMenuMobilePreview, {
    ...PHONE_STAGE,
    id: 'mobile-webui-app-menu',
    name: 'AppMenu (Mobile)',
    description: 'TopBar Velto-logo dropdown rendered in compact mode — Settings/Help submenus flatten.',
    controls: PHONE,
    variants: {
      'iPhone 15 (default)': {},
      'iPhone SE (small)': { device: 'iphone-se' },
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
      groupingMode: { options: ['date', 'status', 'unread'] },
      searchActive: false,
      searchQuery: '',
    },
    sample: { empty: false },
    variants: {
      'Date grouping': {},
      'Status grouping': { groupingMode: 'status' },
      'Unread grouping': { groupingMode: 'unread' },
      'Search — partial match': { searchActive: true, searchQuery: 'the' },
      'Empty list': { empty: true },
    },
    seed: ({ empty }, { mock }) => empty && mock.answer({ getSessions: async () => [] }),
  }),
  entry(ChatDisplayMobilePreview, {
    ...PHONE_STAGE,
    id: 'mobile-webui-chat-display',
    name: 'ChatDisplay (Mobile)',
    description: 'Production ChatDisplay in compact mode with hydrated mock conversation.',
    controls: {
      ...PHONE,
      messageCount: { options: ['5', '1', '20'] },
      streaming: false,
      permissionMode: { options: ['ask', 'safe', 'allow-all'] },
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
