/*
 * Shows the banners for connection, sign-in and updates in states that are hard to reach in a
 * running app. The connection banner gets its state through props made by remote, and appears
 * twice, with and without a mock bar above it. The update banner takes its data from the client
 * API instead, so its entry seeds mock answers from the chosen props. The sign-in banner is driven
 * by controls alone.
 */
import type { TransportConnectionState } from '@velto/shared/protocol/connection';
import { CircleHelp, Plus } from 'lucide-react';
import type { ReactNode } from 'react';
import { AirUpdateChip } from '../../../components/air/chrome/bar/AirUpdateChip.tsx';
import { SidebarUpdateBanner } from '../../../components/app-shell/banners/SidebarUpdateBanner.tsx';
import { TransportConnectionBanner } from '../../../components/app-shell/banners/TransportConnectionBanner.tsx';
import { SetupAuthBanner } from '../../../components/entity-lists/SetupAuthBanner.tsx';
import { entry } from '../../registry/entry.ts';
import { Column } from '../frames.tsx';

const url = 'wss://remote.example';

/**
 * Wraps the connection state in a props object, so the result can serve as a sample or a variant
 * directly. The spread of rest comes last and can add an error or a close code, or replace a
 * default. The time is taken when the module loads, not when a variant is opened.
 */
const remote = (
  status: TransportConnectionState['status'],
  attempt: number,
  rest?: Partial<TransportConnectionState>,
) => ({
  state: { mode: 'remote', url, status, attempt, updatedAt: Date.now(), ...rest } satisfies TransportConnectionState,
});

/**
 * Kept in a constant because it is both the sample and the first variant.
 */
const RECONNECTING = remote('reconnecting', 31, { lastClose: { code: 1006 } });

/**
 * Shared by the two connection entries, which add their own id, name and description, and in one
 * case a wrapper.
 */
const TRANSPORT = {
  category: 'Chat',
  sample: RECONNECTING,
  events: { onRetry: 'log' },
  variants: {
    'Reconnecting (code 1006)': RECONNECTING,
    Connecting: remote('connecting', 0),
    'Failed (auth)': remote('failed', 5, {
      lastError: { kind: 'auth', message: 'Authentication failed. Verify VELTO_SERVER_TOKEN.' },
    }),
    'Failed (network)': remote('failed', 3, {
      lastError: { kind: 'network', message: `Could not connect to ${url}. Is the remote server running?` },
    }),
    Disconnected: remote('disconnected', 1, { lastClose: { code: 1001, reason: 'Going away' } }),
  },
} as const;

const LayoutWrapper = ({ children }: { children: ReactNode }) => (
  <div className="border-line-strong bg-background flex h-80 w-full flex-col overflow-hidden rounded-lg border">
    <div className="text-faint flex h-12 shrink-0 items-center gap-3 px-4 text-sm">
      <span className="flex-1">Mock TopBar</span>
      <Plus className="size-4" />
      <CircleHelp className="size-4" />
    </div>
    {children}
    <p className="text-faint m-auto text-sm">(main content area)</p>
  </div>
);

interface UpdateBannerProps {
  collapsed: boolean;
  isOverCanvas: boolean;
  /**
   * Not read by the component below: it is a prop so that controls and variants can set it, and
   * seed passes it on.
   */
  downloadState: 'ready' | 'downloading';
}

/**
 * The chip takes no props, so collapsed has an effect in the sidebar form alone.
 */
const UpdateBanner = ({ collapsed, isOverCanvas }: UpdateBannerProps) =>
  isOverCanvas ? (
    <AirUpdateChip />
  ) : (
    <div className="w-48">
      <SidebarUpdateBanner collapsed={collapsed} />
    </div>
  );

export const entries = [
  entry(TransportConnectionBanner, {
    ...TRANSPORT,
    id: 'transport-banner-layout',
    name: 'TransportConnectionBanner (Layout)',
    description: 'Banner with mock TopBar — verifies Retry button does not overlap help button',
    wrapper: LayoutWrapper,
  }),
  entry(TransportConnectionBanner, {
    ...TRANSPORT,
    id: 'transport-banner',
    name: 'TransportConnectionBanner',
    description: 'Remote server connection status banner with retry action',
  }),
  entry(SetupAuthBanner, {
    id: 'setup-auth-banner',
    name: 'SetupAuthBanner',
    category: 'Sources',
    description: 'Asks for the sign-in or the credentials of sources',
    wrapper: Column,
    controls: {
      state: { options: ['mcp_auth', 'api_auth', 'error', 'hidden'] },
      variant: { options: ['banner', 'inputAreaCover'] },
      reason: '',
    },
    events: { onAction: 'log' },
  }),
  entry(UpdateBanner, {
    id: 'update-banner',
    name: 'SidebarUpdateBanner',
    category: 'Feedback',
    description: 'A new version, in the foot of the sidebar or on the canvas',
    controls: { collapsed: false, isOverCanvas: false },
    sample: { downloadState: 'ready' },
    variants: { Downloading: { downloadState: 'downloading' } },
    // Turns the chosen props into what the client API answers: the 'Downloading' variant makes
    // getUpdateInfo report 'downloading'. The progress of 37.6 is sent in the ready state too.
    seed: ({ downloadState }, { mock }) =>
      mock.answer({
        getUpdateInfo: async () => ({
          available: true,
          currentVersion: '1.0.0',
          latestVersion: '1.1.0',
          downloadState,
          downloadProgress: 37.6,
        }),
        // Null stands for no dismissed version, so the offered 1.1.0 doesn't count as dismissed.
        getDismissedUpdateVersion: async () => null,
      }),
  }),
];
