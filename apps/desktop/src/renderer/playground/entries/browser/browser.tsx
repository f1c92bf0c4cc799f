/*
 * Registers the browser previews with the playground, giving each component its controls,
 * explanatory notes, variants and sample props. Four entries show wrappers from the sibling
 * previews module, which put real components into mock surroundings, while the last one mounts the
 * toolbar itself on a sample instance. Control keys have to match the prop names of the component
 * they belong to, as `agentState` does for the frame. Copy and colors that the controls offer are
 * kept in constants ahead of the list.
 */
import { BrowserToolbar } from '../../../components/browser/BrowserToolbar.tsx';
import { entry } from '../../registry/entry.ts';
import { CODE_HOST_COLOR, MOCK_BROWSER_PRESETS, OWN_SESSION, TRACKER_COLOR } from '../../samples/browser-instances.ts';
import {
  BrowserEmptyStatePlayground,
  BrowserFramePlayground,
  BrowserTabStripPlayground,
  BrowserTraceSidebarSample,
} from './previews.tsx';

const category = 'Browser';
/**
 * Default copy of both the frame's empty state and the standalone card, so the two previews open
 * with the same text.
 */
const TITLE = 'This browser is ready for your Agents - and you ;)';
const DESCRIPTION =
  'Ask any session to use this browser (or open another one) to complete tasks like research, form filling, QA checks, or data extraction.';

/**
 * Keys are the labels on offer and values are what the frame receives as `themeColor`. Two of the
 * values come from the browser samples, yet their labels spell out the hex by hand, so a change to
 * either constant needs the same change in its label.
 */
const THEME_COLORS = {
  None: '',
  'Google Blue (#4285f4)': '#4285f4',
  'GitHub Dark (#24292e)': CODE_HOST_COLOR,
  'Stripe Purple (#635bff)': '#635bff',
  'Slack (#4a154b)': '#4a154b',
  'Linear (#5e6ad2)': TRACKER_COLOR,
  'Twitter/X (#15202b)': '#15202b',
  'YouTube Red (#ff0000)': '#ff0000',
  'Light Gray (#f5f5f5)': '#f5f5f5',
  'White (#ffffff)': '#ffffff',
};

/**
 * Options come as a plain array where the value can serve as its own label, and as an object from
 * label to value where it can't, as with `Idle: 'idle'`. A variant names just the controls it
 * changes: 'Failed' of the trace sets scenario and run state and says nothing about the sidebar
 * width. That width starts at 300, six steps of 10 above its minimum of 240. The toolbar takes
 * index 3 of the default preset with a non-null assertion, so that preset must keep at least four
 * instances, or `instanceInfo` is undefined despite its type.
 */
export const entries = [
  entry(BrowserFramePlayground, {
    id: 'browser-frame-playground',
    name: 'Browser Frame (Dedicated Controls)',
    category,
    layout: 'top',
    description:
      'Dedicated always-visible browser controls frame for iterating visual design before wiring to native window.',
    controls: {
      initialUrl: 'https://example.com/help',
      loading: false,
      agentState: { options: { Idle: 'idle', Active: 'active', Failed: 'failed' } },
      themeColor: { options: THEME_COLORS },
      surfaceMode: { options: { 'Empty State': 'empty-state', 'Mock Content': 'content' } },
      emptyStateTitle: TITLE,
      emptyStateDescription: DESCRIPTION,
      showExamplePrompts: true,
      showSafetyHint: true,
    },
    notes: {
      initialUrl: 'Initial URL value shown in the address field.',
      loading: 'Website loading state only (URL bar spinner + Stop/Reload).',
      agentState: 'Agent activity state only (independent from website loading).',
      themeColor: "Stands in for the page's theme-color meta tag.",
      surfaceMode: 'Switch between generic mock page content and the new browser onboarding empty state.',
      emptyStateTitle: 'Main heading shown in the browser empty state.',
      emptyStateDescription: 'Body copy describing how sessions can use this browser window.',
      showExamplePrompts: 'Show quick prompt chips that demonstrate browser automation requests.',
      showSafetyHint: 'Show a small trust hint explaining that browser control is user-triggered.',
    },
  }),
  entry(BrowserEmptyStatePlayground, {
    id: 'browser-empty-state-playground',
    name: 'Browser Empty State (Agent Guidance)',
    category,
    layout: 'top',
    description: 'Focused preview of the first-load browser empty state message for copy and visual iteration.',
    controls: { title: TITLE, description: DESCRIPTION, showExamplePrompts: true, showSafetyHint: true },
    notes: {
      title: 'Main heading for the empty state card.',
      description: 'Explanatory copy shown under the title.',
      showExamplePrompts: 'Show quick prompt examples for common browser workflows.',
      showSafetyHint: 'Show a subtle note that browser control happens only when requested.',
    },
  }),
  entry(BrowserTabStripPlayground, {
    id: 'browser-tab-strip-playground',
    name: 'Browser Tab Strip (Top Bar)',
    category,
    description: 'The BrowserTabStrip of the main top bar, including the agent-control accent border.',
    controls: {
      mockPreset: {
        options: {
          Default: 'default',
          'Long Names': 'long-names',
          'Many Running': 'many-running',
          'Stress Mix': 'stress-mix',
        },
        value: 'stress-mix',
      },
      activeSessionId: { value: OWN_SESSION, placeholder: OWN_SESSION },
    },
    notes: {
      mockPreset:
        'Mock state bundle for visual QA: long names, multiple running tabs, hidden tabs, and agent-controlled accents.',
      activeSessionId: 'Session used for ordering preference (session-local windows first).',
    },
  }),
  entry(BrowserTraceSidebarSample, {
    id: 'browser-trace-sidebar',
    name: 'Browser Tool Trace',
    category,
    layout: 'top',
    description: 'Turns that drive the browser, beside the page.',
    controls: {
      scenario: { options: ['core', 'all-native-tools', 'browser-tool-wrapper', 'full-matrix'] },
      runState: { options: ['completed', 'running', 'failed'] },
      sidebarWidth: { value: 300, min: 240, max: 600, step: 10 },
      hdrEffect: true,
      cursorPulse: true,
    },
    variants: {
      Running: { scenario: 'full-matrix', runState: 'running' },
      Failed: { scenario: 'browser-tool-wrapper', runState: 'failed' },
    },
  }),
  entry(BrowserToolbar, {
    id: 'browser-toolbar',
    name: 'Browser Toolbar',
    category,
    description: 'The controls of one browser window, embedded in the application.',
    controls: { compact: false },
    sample: { instanceInfo: MOCK_BROWSER_PRESETS.default[3]! },
    events: { onNavigate: 'log' },
  }),
];
