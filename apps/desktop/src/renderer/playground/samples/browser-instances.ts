import type { BrowserInstanceInfo } from '@velto/shared/protocol/host';

export const OWN_SESSION = '260228-high-comet';
const SECOND = '260228-vital-thistle';
const THIRD = '260228-quick-bobcat';

export const TRACKER_COLOR = 'lch(96.667% 0 282.863 / 1)';
export const CODE_HOST_COLOR = '#1e2327';

const LOADING = { isLoading: true };
const HIDDEN = { isVisible: false };
const DRIVEN = { agentControlActive: true };
const FORWARD = { canGoForward: true };
const NO_HISTORY = { canGoBack: false };
const PLAYGROUND = 'localhost:5173/playground.html';

const pane = (
  id: string,
  address: string,
  title: string,
  session: string,
  themeColor: string | null,
  ...states: Partial<BrowserInstanceInfo>[]
): BrowserInstanceInfo => ({
  id,
  title,
  themeColor,
  url: `https://${address}`,
  favicon: null,
  isLoading: false,
  isVisible: true,
  canGoBack: true,
  canGoForward: false,
  agentControlActive: false,
  ownerType: 'session',
  boundSessionId: session,
  ownerSessionId: session,
  ...Object.assign({}, ...states),
});

export const MOCK_BROWSER_PRESETS = {
  default: [
    pane('mock-1', PLAYGROUND, 'localhost', OWN_SESSION, '#4f46e5'),
    pane('mock-2', 'tracker.example/settings/teams', 'Linear', SECOND, TRACKER_COLOR, LOADING, DRIVEN, FORWARD),
    pane('mock-3', 'people.example/time-off', 'BambooHR', THIRD, '#6db33f', HIDDEN),
    pane('mock-4', 'code.example/acme/shop', 'GitHub', OWN_SESSION, CODE_HOST_COLOR, FORWARD),
    pane('mock-5', 'news.example', 'Telex', OWN_SESSION, '#002244'),
  ],
  'long-names': [
    pane(
      'long-1',
      'notes.example/acme/browser-registry-design-review-thread-q1-2026',
      'Velto Multi-Session Browser Registry Design Review Thread (Q1 2026)',
      OWN_SESSION,
      null,
      FORWARD,
    ),
    pane(
      'long-2',
      'tracker.example/acme/issue/CHA-999/extremely-long-issue-title',
      'CHA-999 — Extremely Long Issue Title to Validate Ellipsis and Badge Width Constraints',
      SECOND,
      TRACKER_COLOR,
      DRIVEN,
    ),
    pane(
      'long-3',
      'docs.example/document/d/1aB2cD3eF4gH5iJ6kL7mN8oP9qR0sT/edit',
      'Quarterly Platform Reliability Retrospective — Working Draft — Internal Only',
      THIRD,
      null,
      HIDDEN,
    ),
  ],
  'many-running': [
    pane('run-1', 'metrics.example/dashboard', 'Datadog', OWN_SESSION, null, LOADING, DRIVEN),
    pane(
      'run-2',
      'tracker.example/active',
      'Linear Active Issues',
      OWN_SESSION,
      TRACKER_COLOR,
      LOADING,
      DRIVEN,
      FORWARD,
    ),
    pane('run-3', 'code.example/pulls', 'GitHub PRs', SECOND, CODE_HOST_COLOR, LOADING, NO_HISTORY),
    pane('run-4', 'people.example/reports', 'BambooHR Reports', THIRD, '#6db33f', LOADING),
    pane('run-5', 'notes.example/acme', 'Notion', THIRD, '#111111', LOADING, HIDDEN, FORWARD),
  ],
  'stress-mix': [
    pane('mix-1', PLAYGROUND, 'localhost', OWN_SESSION, null),
    pane('mix-2', 'tracker.example/new-team', 'Add team', SECOND, TRACKER_COLOR, LOADING, DRIVEN, FORWARD),
    pane('mix-3', 'people.example/time-off', 'Ada Kovács - Time Off', THIRD, null, HIDDEN),
    pane(
      'mix-4',
      'code.example/acme/shop/compare',
      'Velto OSS Repo with a Surprisingly Long Branch and Compare View Name',
      OWN_SESSION,
      CODE_HOST_COLOR,
      FORWARD,
    ),
    pane('mix-5', 'design.example/file/system', 'Figma Design System', SECOND, '#1abcfe', NO_HISTORY),
    pane('mix-6', 'calendar.example/week', 'Google Calendar', THIRD, '#1a73e8', LOADING),
    pane('mix-7', 'news.example', 'Telex - friss hírek, hiteles információk', OWN_SESSION, '#002244'),
  ],
};
