/** What the parts of the automation engine share; windows load this file too. */
export const AUTOMATIONS_CONFIG_FILE = 'automations.json';
export const AUTOMATIONS_HISTORY_FILE = 'automations-history.jsonl';
export const AUTOMATIONS_RETRY_QUEUE_FILE = 'automations-retry-queue.jsonl';

/** Raised by the application itself. */
export const APP_EVENTS = [
  'LabelAdd',
  'LabelRemove',
  'LabelConfigChange',
  'PermissionModeChange',
  'FlagChange',
  'SessionStatusChange',
  'SchedulerTick',
  'ExternalEvent',
] as const;

/** Reported by an agent while it works on a turn. */
export const AGENT_EVENTS = [
  'PreToolUse',
  'PostToolUse',
  'PostToolUseFailure',
  'Notification',
  'UserPromptSubmit',
  'SessionStart',
  'SessionEnd',
  'Stop',
  'SubagentStart',
  'SubagentStop',
  'PreCompact',
  'PermissionRequest',
  'Setup',
] as const;

export type AppEvent = (typeof APP_EVENTS)[number];
export type AgentEventName = (typeof AGENT_EVENTS)[number];
export type AutomationEvent = AppEvent | AgentEventName;

/** Older names that files still hold. */
export const DEPRECATED_EVENT_ALIASES: Readonly<Record<string, AutomationEvent>> = {
  TodoStateChange: 'SessionStatusChange',
};

export const VALID_EVENTS: readonly string[] = [
  ...APP_EVENTS,
  ...AGENT_EVENTS,
  ...Object.keys(DEPRECATED_EVENT_ALIASES),
];

export const VALID_WEEKDAYS = ['mon', 'tue', 'wed', 'thu', 'fri', 'sat', 'sun'] as const;

export const DEFAULT_MAX_AUTOMATION_DEPTH = 1;
export const MAX_AUTOMATION_DEPTH_CAP = 5;
export const DEFAULT_MAX_SESSIONS_PER_MINUTE = 5;
export const MAX_SESSIONS_PER_MINUTE_CAP = 60;
export const DEFAULT_WEBHOOK_METHOD = 'POST';
export const HISTORY_FIELD_MAX_LENGTH = 2000;
export const AUTOMATION_HISTORY_MAX_RUNS_PER_MATCHER = 20;
export const AUTOMATION_HISTORY_MAX_ENTRIES = 1000;

/** Conditions nested this deep fail instead of being evaluated. */
export const MAX_CONDITION_DEPTH_EXCLUSIVE = 8;
export const CONDITION_DEPTH_WARNING_THRESHOLD = 4;
