import type { BrowserInstanceInfo } from '@velto/shared/protocol/host';
import { BrowserControls } from '../../../components/browser/BrowserControls.tsx';
import { BrowserEmptyStateCard } from '../../../components/browser/BrowserEmptyStateCard.tsx';
import { BrowserTabStrip } from '../../../components/browser/BrowserTabStrip.tsx';
import { BrowserToolbar } from '../../../components/browser/BrowserToolbar.tsx';
import { entry } from '../../registry/entry.ts';

const pane = (id: string, title: string, more?: Partial<BrowserInstanceInfo>): BrowserInstanceInfo => ({
  id,
  title,
  url: 'https://example.com',
  favicon: null,
  isLoading: false,
  canGoBack: false,
  canGoForward: false,
  boundSessionId: null,
  ownerType: 'manual',
  ownerSessionId: null,
  isVisible: true,
  agentControlActive: false,
  themeColor: null,
  ...more,
});

const PANES = [
  pane('mix-1', 'Checkout', { boundSessionId: '260228-high-comet', agentControlActive: true }),
  pane('mix-2', 'A very long title of a page that will not fit', { themeColor: '#1e2327' }),
  pane('mix-3', 'Issues', { themeColor: 'lch(96.667% 0 282.863 / 1)', isLoading: true }),
  pane('mix-4', '', { isVisible: false }),
];

export const entries = [
  entry(BrowserControls, {
    id: 'browser-frame-playground',
    name: 'Browser Frame (Dedicated Controls)',
    category: 'Browser',
    description: "The controls of a browser window's start page.",
    controls: { url: 'https://example.com/help', loading: false, themeColor: '' },
    events: { onNavigate: (_, url) => ({ url }) },
  }),
  entry(BrowserToolbar, {
    id: 'browser-toolbar',
    name: 'Browser Toolbar',
    category: 'Browser',
    description: 'The controls of one browser window, embedded in the application.',
    controls: { compact: false },
    sample: { instanceInfo: PANES[0]! },
    events: { onNavigate: 'log' },
  }),
  entry(BrowserEmptyStateCard, {
    id: 'browser-empty-state-playground',
    name: 'Browser Empty State (Agent Guidance)',
    category: 'Browser',
    description: 'Focused preview of the first-load browser empty state message for copy and visual iteration.',
    controls: { showExamplePrompts: true, showSafetyHint: true },
    events: { onPromptSelect: 'log' },
  }),
  entry(BrowserTabStrip, {
    id: 'browser-tab-strip-playground',
    name: 'Browser Tab Strip (Top Bar)',
    category: 'Browser',
    description: 'An accent border marks a window that an agent drives.',
    controls: { activeSessionId: '260228-high-comet', maxVisibleBadges: 3 },
    sample: { instancesOverride: PANES },
  }),
];
