import { parseAutomationsConfig } from '../../lib/automations/parse-config.ts';
import type { ExecutionEntry } from '../../lib/automations/types.ts';

const now = Date.now();
const timezone = 'Europe/Budapest';

const matcher = (number: number, name: string, prompt: string, more = {}) => ({
  id: `automation-${number}`,
  name,
  actions: [{ type: 'prompt', prompt }],
  ...more,
});
const hasLabel = (contains: string) => ({ condition: 'state', field: 'labels', contains });

export const mockConfig = {
  automations: {
    SchedulerTick: [
      matcher(1, 'Daily Weather Report', 'Run @weather for today’s forecast', {
        cron: '0 9 * * 1-5',
        timezone,
        labels: ['Scheduled', 'weather'],
        permissionMode: 'safe',
      }),
      matcher(5, 'Hourly Health Check', 'Check the health endpoint', {
        cron: '0 * * * *',
        labels: ['Monitoring'],
        actions: ['Check https://example.com/health', 'Analyze the result and alert on issues'].map((prompt) => ({
          type: 'prompt',
          prompt,
        })),
      }),
      matcher(10, 'Morning AI News (Weekdays)', 'Run @ai-news', {
        cron: '0 9 * * *',
        timezone,
        labels: ['Scheduled', 'ai-news'],
        conditions: [{ condition: 'time', weekday: ['mon', 'tue', 'wed', 'thu', 'fri'], timezone }],
      }),
    ],
    LabelAdd: [
      matcher(2, 'Urgent Label Notification', 'Tell me of the urgent task', {
        matcher: '^urgent$',
        permissionMode: 'allow-all',
      }),
      matcher(4, 'Label Change Logger', 'Log $VELTO_LABEL to ~/labels.txt', { permissionMode: 'allow-all' }),
    ],
    PreToolUse: [
      matcher(3, 'Git Pre-commit Check', 'Check the staged changes', {
        matcher: 'Bash',
        enabled: false,
        permissionMode: 'safe',
      }),
    ],
    PostToolUse: [matcher(6, 'Build Artifact Logger', 'Log that $TOOL_NAME completed', { matcher: 'Bash' })],
    SessionStart: [matcher(7, 'Welcome Prompt', 'Greet me and list the pending issues', { labels: ['Onboarding'] })],
    PostToolUseFailure: [matcher(8, 'Error Alert', 'Tell me that $TOOL_NAME failed', { permissionMode: 'allow-all' })],
    SessionStatusChange: [
      matcher(9, 'Done after 9 AM (priority)', 'Summarize $VELTO_SESSION_NAME', {
        matcher: '^done$',
        conditions: [
          { condition: 'time', after: '09:00', timezone },
          { condition: 'or', conditions: [hasLabel('priority'), hasLabel('invoices')] },
        ],
      }),
    ],
  },
};

const MINUTES_SINCE_RUN = { 1: 2, 2: 5, 4: 60, 5: 15, 6: 2880, 7: 120, 8: 1440, 9: 10, 10: 1440 };

export const mockLastRuns = Object.fromEntries(
  Object.entries(MINUTES_SINCE_RUN).map(([number, minutes]) => [`automation-${number}`, now - minutes * 60_000]),
);

export const mockAutomations = parseAutomationsConfig(mockConfig).map((automation) => ({
  ...automation,
  lastExecutedAt: mockLastRuns[automation.id],
}));

const execution = (minutesAgo: number, more: Partial<ExecutionEntry>): ExecutionEntry => ({
  id: `ex-${minutesAgo}`,
  automationId: 'automation-1',
  event: 'SchedulerTick',
  status: 'success',
  duration: 42,
  timestamp: now - minutesAgo * 60_000,
  ...more,
});

const webhook = (
  event: ExecutionEntry['event'],
  details: NonNullable<ExecutionEntry['webhookDetails']>,
): Partial<ExecutionEntry> => ({
  event,
  status: details.error ? 'error' : 'success',
  duration: details.durationMs,
  actionSummary: `Webhook ${details.method} ${details.url}${details.attempts ? ` (${details.attempts} attempts)` : ''}`,
  webhookDetails: details,
});

export const mockWebhookExecutions = [
  execution(
    1,
    webhook('SessionStatusChange', {
      method: 'POST',
      url: 'http://localhost:8888/status-change',
      statusCode: 200,
      durationMs: 45,
      responseBody: '{"ok":true,"received":"status-change"}',
    }),
  ),
  execution(
    10,
    webhook('SessionStatusChange', {
      method: 'POST',
      url: 'https://example.com/notify',
      statusCode: 502,
      durationMs: 3200,
      attempts: 2,
      error: 'Bad Gateway',
    }),
  ),
  execution(
    30,
    webhook('LabelAdd', {
      method: 'PUT',
      url: 'https://chat.example.com/hooks/…',
      statusCode: 200,
      durationMs: 120,
      responseBody: 'ok',
    }),
  ),
];

const FORECAST = 'prompt → @weather forecast';

export const mockExecutions = [
  execution(2, { actionSummary: FORECAST }),
  execution(5, { automationId: 'automation-4', event: 'LabelAdd', duration: 8, actionSummary: 'echo "Added urgent"' }),
  execution(15, { automationId: 'automation-5', status: 'error', duration: 1200, error: 'Connection refused' }),
  execution(60, {
    automationId: 'automation-3',
    event: 'PreToolUse',
    status: 'blocked',
    duration: 0,
    actionSummary: 'git diff --cached --check',
  }),
  execution(1440, { duration: 38, actionSummary: FORECAST }),
  execution(2880, {
    automationId: 'automation-6',
    event: 'PostToolUse',
    duration: 5,
    actionSummary: 'echo "Bash completed"',
  }),
  ...mockWebhookExecutions,
];
