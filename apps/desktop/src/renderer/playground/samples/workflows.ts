import type { ActivityItem, TurnResponse } from '@velto/ui';
import { sampleIcon } from './icons.ts';

const PROGRAMS: Record<string, string> = {
  git: 'Git',
  npm: 'npm',
  gh: 'GitHub',
  docker: 'Docker',
  kubectl: 'Kubernetes',
  psql: 'PostgreSQL',
};
const SOURCE_COLORS = { Slack: '#8b5cf6', Gmail: '#ef4444', Stripe: '#6366f1', Sentry: '#a21caf', Tracker: '#10b981' };

type Step = Partial<ActivityItem>;

const source = (name: keyof typeof SOURCE_COLORS, displayName: string, intent: string, input = {}): Step => ({
  toolName: `mcp__${name}__${displayName.replaceAll(' ', '_')}`.toLowerCase(),
  toolInput: { ...input, _intent: intent, _displayName: displayName },
  toolDisplayMeta: { displayName: name, category: 'source', iconDataUrl: sampleIcon(name, SOURCE_COLORS[name]) },
  displayName,
  intent,
});
function shell(command: string, intent: string): Step {
  const displayName = PROGRAMS[command.split(' ')[0]!]!;
  return {
    toolName: 'Bash',
    toolInput: { command, description: intent },
    toolDisplayMeta: { displayName, category: 'native', iconDataUrl: sampleIcon(displayName) },
    intent,
  };
}
const read = (path: string): Step => ({ toolName: 'Read', toolInput: { file_path: path } });
const edit = (path: string): Step => ({
  toolName: 'Edit',
  toolInput: { file_path: path, old_string: '86400', new_string: '3600' },
});

export interface Workflow {
  userMessage: string;
  activities: ActivityItem[];
  response: TurnResponse;
}

const workflow = (id: string, userMessage: string, steps: Step[], text: string): Workflow => ({
  userMessage,
  activities: steps.map((step, index) => ({
    id: `${id}-${index + 1}`,
    type: 'tool',
    status: 'completed',
    timestamp: Date.now() - (steps.length - index) * 5000,
    ...step,
  })),
  response: { text, messageId: `${id}-answer`, isStreaming: false },
});

export const simpleMix = workflow(
  'simple',
  'Check the repository, run the tests and tell the team.',
  [
    read('/src/components/Button.tsx'),
    edit('/src/auth/index.ts'),
    shell('git status', 'Check the repository'),
    shell('npm test', 'Run the tests'),
    source('Slack', 'Send Message', 'Post to #general', { channel: '#general', text: 'Hello!' }),
    source('Stripe', 'List Customers', 'Fetch the customers', { path: '/v1/customers', method: 'GET' }),
  ],
  'Everything you asked for is done.',
);

export const incidentResponse = workflow(
  'incident',
  'Errors on the dashboard are spiking. Find the cause and fix it.',
  [
    source('Sentry', 'Get Issue Details', 'Read the stack trace of the failed sign-ins', { issue_id: 'AUTH-512' }),
    source('Slack', 'Post Alert', 'Alert the engineering team', {
      channel: '#incidents',
      text: '🚨 P1: sign-in fails',
    }),
    read('/src/auth/token-validator.ts'),
    { toolName: 'Grep', toolInput: { pattern: 'TokenExpiredError', path: 'src/' }, intent: 'Find where it is handled' },
    read('/config/tokens.json'),
    edit('/src/auth/token-validator.ts'),
    shell('git switch -c hotfix/auth-512', 'Create the hotfix branch'),
    shell('npm test -- auth', 'Run the authentication tests'),
    shell('git add -A && git commit -m "fix: AUTH-512" && git push -u origin HEAD', 'Commit and push the hotfix'),
    shell('gh pr create --fill --label hotfix --label p1', 'Open the pull request'),
    source('Slack', 'Update Status', 'Report the fix', { channel: '#incidents', text: '✅ Fixed in #847' }),
    source('Sentry', 'Update Issue Status', 'Mark the issue as resolving', {
      issue_id: 'AUTH-512',
      status: 'resolving',
    }),
  ],
  `## Incident resolved

### Issue

**AUTH-512**: 23% of sign-ins failed.

### Root cause

The provider rotates its keys every hour, and we fetched them once a day.

### Timeline

| Time | Action |
| --- | --- |
| 08:15 | Alert received |
| 08:17 | Team told |
| 08:21 | Cause found |
| 08:25 | Fix tested |
| 08:28 | Pull request opened |

### Changes

- \`KEY_ROTATION_SECONDS\` is 3600.
- The branch is \`hotfix/auth-512\`.

### Verification

- The authentication tests pass.
- Staging signs in again.

### Follow-up

- [ ] Review the pull request
- [ ] Alert on failed sign-ins
- [ ] Write the postmortem

The fix ships once it is approved.`,
);

export const deployment = workflow(
  'deploy',
  'Take the new sign-in to production.',
  [
    shell('git switch -c sign-in', 'Start a branch'),
    read('/src/auth/index.ts'),
    edit('/src/auth/index.ts'),
    edit('/src/auth/session.ts'),
    ...['lint', 'types', 'test', 'build'].map((script) => shell(`npm run ${script}`, `Run ${script}`)),
    shell('git push', 'Push the branch'),
    shell('gh pr merge --squash', 'Merge it'),
    shell('docker build -t app .', 'Build the image'),
    shell('docker push app', 'Publish the image'),
    shell('kubectl apply -f deploy.yaml', 'Roll it out'),
    shell('kubectl rollout status deploy/app', 'Wait for the rollout'),
    source('Sentry', 'Search Issues', 'Look for new errors'),
    source('Slack', 'Send Message', 'Announce the release'),
  ],
  '## Deployed\n\n| Stage | Result |\n|---|---|\n| Checks | passed |\n| Rollout | 3 of 3 ready |',
);

export const customerSupport = workflow(
  'support',
  'A customer writes that they were billed twice. Can you resolve it?',
  [
    source('Gmail', 'Read Email', 'Read the complaint', { path: 'gmail/v1/users/me/messages/18c2', method: 'GET' }),
    source('Stripe', 'Search Customer', 'Find the account', { path: '/v1/customers/search', method: 'GET' }),
    source('Stripe', 'Get Subscription', 'Fetch the subscription', { path: '/v1/subscriptions/sub_88', method: 'GET' }),
    source('Stripe', 'List Invoices', 'Verify the charge', {
      path: '/v1/invoices',
      query: { customer: 'cus_17', limit: 5 },
    }),
    shell('psql "$DATABASE_URL" -f account.sql', 'Query the account'),
    source('Sentry', 'Search Issues', 'Check for errors', { query: 'is:unresolved user.email:ada@example.com' }),
    source('Tracker', 'Create Task', 'Open a ticket', { list_id: 'support', name: 'Duplicate charge', priority: 2 }),
    source('Slack', 'Send Message', 'Escalate to billing', { channel: '#billing-engineering' }),
    source('Stripe', 'Create Refund', 'Refund the duplicate', { path: '/v1/refunds', method: 'POST' }),
    source('Gmail', 'Create Draft', 'Draft the apology', { path: 'gmail/v1/users/me/drafts', method: 'POST' }),
  ],
  `## Case resolved

### Customer

**Ada Kovács** (ada@example.com)

- Customer \`cus_17\`
- Team plan, $49 a month
- Since March 2024

### Summary

She was charged twice on one day.

- \`in_1041\`, $49, 1 March ✅ legitimate
- \`in_1042\`, $49, 1 March ❌ duplicate

### Root cause

A payment that had timed out was sent again without its idempotency key.

### Resolution

1. **Refunded** the duplicate.
   - It arrives within ten days.
2. **Opened** a ticket.
3. **Escalated** to billing engineering.

### Communication

- The apology is in your drafts.
- It names the refund.
- It explains the cause.

### Follow-up

- [ ] Send the draft
- [ ] Confirm the refund
- [ ] Look for other duplicates

Nothing was sent to the customer yet.`,
);
