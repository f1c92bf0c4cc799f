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
      }),
      matcher(5, 'Hourly Health Check', 'Check the health endpoint', { cron: '0 * * * *' }),
      matcher(10, 'Morning AI News (Weekdays)', 'Run @ai-news', {
        cron: '0 9 * * *',
        timezone,
        conditions: [{ condition: 'time', weekday: ['mon', 'tue', 'wed', 'thu', 'fri'] }],
      }),
    ],
    LabelAdd: [
      matcher(2, 'Urgent Label Notification', 'Tell me of the urgent task', {
        matcher: '^urgent$',
        permissionMode: 'allow-all',
      }),
      matcher(4, 'Label Change Logger', 'Log $VELTO_LABEL'),
    ],
    PreToolUse: [matcher(3, 'Git Pre-commit Check', 'Check the staged changes', { matcher: 'Bash', enabled: false })],
    PostToolUse: [matcher(6, 'Build Artifact Logger', 'Log that $TOOL_NAME completed', { matcher: 'Bash' })],
    SessionStart: [matcher(7, 'Welcome Prompt', 'Greet me and list the pending issues')],
    PostToolUseFailure: [matcher(8, 'Error Alert', 'Tell me that $TOOL_NAME failed')],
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

export const mockAutomations = parseAutomationsConfig(mockConfig);

const execution = (minutesAgo: number, more: Partial<ExecutionEntry>): ExecutionEntry => ({
  id: `ex-${minutesAgo}`,
  automationId: 'automation-1',
  event: 'SchedulerTick',
  status: 'success',
  duration: 42,
  timestamp: now - minutesAgo * 60_000,
  ...more,
});
const call = { method: 'POST', url: 'https://example.com/notify' };

export const mockExecutions = [
  execution(2, { actionSummary: 'Run @weather for today’s forecast' }),
  execution(5, {
    actionSummary: `Webhook POST ${call.url}`,
    webhookDetails: { ...call, statusCode: 200, durationMs: 45, responseBody: '{"ok":true}' },
  }),
  execution(10, {
    status: 'error',
    actionSummary: `Webhook POST ${call.url} (2 attempts)`,
    webhookDetails: { ...call, statusCode: 502, durationMs: 3200, attempts: 2, error: 'Bad Gateway' },
  }),
  execution(15, { status: 'error', error: 'Connection refused' }),
  execution(60, { status: 'blocked', actionSummary: 'git diff --cached --check' }),
];
