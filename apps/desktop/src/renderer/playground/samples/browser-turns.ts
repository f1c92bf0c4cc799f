/*
 * Builds canned browser tool calls, and the answer that closes them, for four scenarios and three
 * run states. Short tables are mapped through one factory into completed activities, and a lookup
 * turns a scenario into a list of turns, each an array of activities. The run state is laid over a
 * turn afterwards, by changing the last activity in a copy. The lists are made once, when the
 * module loads, and are handed out without copying, so callers must not mutate them.
 */
import type { ActivityItem, TurnResponse } from '@velto/ui';

export type Scenario = 'core' | 'all-native-tools' | 'browser-tool-wrapper' | 'full-matrix';
export type RunState = 'completed' | 'running' | 'failed';

/**
 * Read once, so the gaps between activities are exact, whatever time the module takes to build
 * them.
 */
const now = Date.now();
const STEP_MS = 300;

const call = (
  id: string,
  toolName: string,
  intent: string,
  toolInput: Record<string, unknown>,
  msAgo: number,
): ActivityItem => ({
  id,
  toolName,
  toolInput,
  intent,
  type: 'tool',
  status: 'completed',
  timestamp: now - msAgo,
});

const CORE_TURN = [
  call('browser-open-1', 'browser_open', 'Open in-app browser window', {}, 5000),
  call(
    'browser-navigate-1',
    'browser_navigate',
    'Navigate to Hacker News',
    { url: 'https://news.ycombinator.com' },
    4200,
  ),
  call('browser-snapshot-1', 'browser_snapshot', 'Get accessibility refs for interactive elements', {}, 3500),
  call('browser-click-1', 'browser_click', 'Open top story', { ref: '@e12' }, 3000),
  call(
    'browser-screenshot-1',
    'browser_screenshot',
    'Capture agent-mode screenshot with semantic annotation',
    { mode: 'agent', refs: ['@e12'], includeMetadata: true },
    2500,
  ),
];

const NATIVE_CALLS: [verb: string, intent: string, input?: Record<string, unknown>][] = [
  ['open', 'Open browser window'],
  ['navigate', 'Navigate to target URL', { url: 'https://example.com' }],
  ['snapshot', 'Capture a11y tree refs'],
  ['click', 'Click interactive element', { ref: '@e12' }],
  ['fill', 'Fill input field', { ref: '@e5', value: 'ada@example.com' }],
  ['select', 'Select dropdown option', { ref: '@e9', value: 'pro' }],
  ['scroll', 'Scroll for more content', { direction: 'down', amount: 800 }],
  ['back', 'Navigate back in history'],
  ['forward', 'Navigate forward in history'],
  ['evaluate', 'Run JS extraction in page context', { expression: 'document.title' }],
  ['screenshot', 'Capture visual proof with metadata', { mode: 'agent', includeMetadata: true }],
];
/**
 * Times count down from 5200 ms ago, which puts the eleven calls oldest first: open is at 5200 and
 * screenshot, at index 10, at 2200. An entry without input gets an empty object.
 */
const ALL_NATIVE_TOOLS_TURN = NATIVE_CALLS.map(([verb, intent, input = {}], index) =>
  call(`native-${verb}`, `browser_${verb}`, intent, input, 5200 - index * STEP_MS),
);

/**
 * The first word of a command goes into the id, so the fill command becomes wrapper-fill. A second
 * command with the same verb would repeat that id.
 */
const WRAPPER_COMMANDS_TURN = Object.entries({
  open: 'open browser',
  'navigate https://example.com': 'navigate to URL',
  snapshot: 'list refs',
  'fill @e5 ada@example.com': 'fill text field',
  'click @e8': 'click target',
  'scroll down 600': 'scroll viewport',
  'evaluate document.title': 'evaluate expression',
}).map(([command, intent], index) =>
  call(`wrapper-${command.split(' ')[0]}`, 'browser_tool', `Wrapper: ${intent}`, { command }, 4200 - index * STEP_MS),
);

const TURNS: Record<Scenario, ActivityItem[][]> = {
  core: [CORE_TURN],
  'all-native-tools': [ALL_NATIVE_TOOLS_TURN],
  'browser-tool-wrapper': [WRAPPER_COMMANDS_TURN],
  'full-matrix': [ALL_NATIVE_TOOLS_TURN, WRAPPER_COMMANDS_TURN],
};

export const getScenarioTurns = (scenario: Scenario): ActivityItem[][] => TURNS[scenario];

/**
 * with() copies the array, which leaves the shared scenario list as it was. The list must not be
 * empty for running or failed: there is no last index to replace, and with() throws a RangeError.
 * For completed the caller gets the very array it passed in.
 */
export function applyRunState(activities: ActivityItem[], runState: RunState): ActivityItem[] {
  if (runState === 'completed') return activities;
  return activities.with(-1, { ...activities.at(-1)!, status: runState === 'failed' ? 'error' : 'running' });
}

/**
 * Only the completed text depends on the scenario. The message id is the same in each state, and
 * isStreaming is true for running alone.
 */
export function getScenarioResponse(scenario: Scenario, runState: RunState): TurnResponse {
  const texts = {
    failed: 'One browser action failed in this turn. Verify refs/inputs and retry.',
    running: 'Browser action in progress… waiting for completion.',
    completed:
      scenario === 'full-matrix'
        ? 'Rendered all native browser_* tools and browser_tool wrapper command flows.'
        : 'Rendered browser tool flow for this scenario.',
  };
  return { text: texts[runState], messageId: 'browser-trace-answer', isStreaming: runState === 'running' };
}
