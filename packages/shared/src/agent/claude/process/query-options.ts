import { createHash } from 'node:crypto';
import type { SdkQueryOptions } from '../sdk-types.ts';
import { findUnreadableSkills, guardedSettings } from './guarded-settings.ts';

/**
 * Named one by one: without a list the SDK hides the sources' tools behind a search and offers tools that run commands
 * past our checks, and so would every new one of a later version.
 */
export const CLAUDE_TOOLS = [
  'Bash',
  'Read',
  'Write',
  'Edit',
  'Glob',
  'Grep',
  'WebFetch',
  'WebSearch',
  'Agent',
  'TaskStop',
  'TodoWrite',
  'NotebookEdit',
  'Skill',
  'Workflow',
];

/** What every turn's query shares. */
export const FIXED_OPTIONS: SdkQueryOptions = {
  tools: CLAUDE_TOOLS,
  // Without a mode the SDK may decide by itself.
  permissionMode: 'default',
  // The working folder's own settings hold commands that would run unasked.
  settingSources: ['user'],
  strictMcpConfig: true,
  includePartialMessages: true,
  // Else only those in the background are heard, the others just with their calls.
  forwardSubagentText: true,
  // Not on the command line, which every user of the machine can read.
  settingsDelivery: 'initialize',
};

/**
 * These skills set up the vendor's own command line: asked to do something from now on, the model would write that into
 * the user's settings there instead of an automation here.
 */
const FOREIGN_SKILLS = ['update-config', 'keybindings-help', 'fewer-permission-prompts', 'loop', 'plugin-authoring'];

export const buildFixedSettings = () => ({
  /** Our own prompt says what a commit's message ends with. */
  attribution: { commit: '', pr: '' },
  skillOverrides: Object.fromEntries(
    [...FOREIGN_SKILLS, ...findUnreadableSkills()].map((name) => [name, 'off' as const]),
  ),
  ...guardedSettings(),
});

const OUR_VARIABLES = /^(?:ANTHROPIC|CLAUDE_CODE|VELTO|ENABLE_PROMPT|FORCE_PROMPT)_|^(?:https?|no)_proxy$/i;

/** The SDK adds to this process's environment when it first runs, so the whole of it can't be compared. */
const ownVariables = (env: SdkQueryOptions['env'] = {}) =>
  Object.entries(env)
    .filter(([name]) => OUR_VARIABLES.test(name))
    .sort(([a], [b]) => (a < b ? -1 : 1));

/** The options that a running process keeps until it is started anew. */
export function optionsKey(options: SdkQueryOptions, sourceTools: unknown): string {
  const { model, thinking, effort, maxThinkingTokens, env, systemPrompt, hooks } = options;
  const events = Object.entries(hooks ?? {}).map(([event, groups]) => [
    event,
    groups?.map(({ matcher }) => matcher ?? ''),
  ]);
  const text = JSON.stringify([
    [model, thinking, effort, maxThinkingTokens, systemPrompt],
    ownVariables(env),
    events,
    sourceTools,
  ]);
  // Hashed, since the environment holds the key.
  return createHash('sha256').update(text).digest('hex');
}
