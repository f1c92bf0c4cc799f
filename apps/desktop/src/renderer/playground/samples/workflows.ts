/*
 * Composes sample agent turns: a user's message, the tool calls that follow and the final answer.
 * Small helpers each describe one kind of call as a partial `Step`, and `workflow` turns a list of
 * steps into finished activities by adding ids, states and times. All of it runs once, when the
 * module loads, so the exported turns are fixed objects shared by whoever imports them. The order
 * of the steps matters, since ids and times are counted from it.
 */
import type { ActivityItem, TurnResponse } from '@velto/ui';
import { sampleIcon } from './icons.ts';

/**
 * Maps the first word of a command to the name shown for it. A command in `shell` must start with
 * one of these keys, because the lookup there asserts that it finds a name.
 */
const PROGRAMS: Record<string, string> = {
  git: 'Git',
  npm: 'npm',
  gh: 'GitHub',
  docker: 'Docker',
  kubectl: 'Kubernetes',
  psql: 'PostgreSQL',
};
/**
 * The keys double as the type `SourceName`, so a new source needs a colour here before a helper
 * accepts it.
 */
const SOURCE_COLORS = { Slack: '#8b5cf6', Gmail: '#ef4444', Stripe: '#6366f1', Sentry: '#a21caf', Tracker: '#10b981' };

/**
 * Partial, because a helper sets just what is special about its call; `workflow` supplies the
 * rest.
 */
type Step = Partial<ActivityItem>;

type SourceName = keyof typeof SOURCE_COLORS;
type Input = Record<string, unknown>;

/**
 * The whole tool name is lowercased, so 'Slack' with 'slack_send_message' becomes
 * 'mcp__slack__slack_send_message'. The intent and display name are given twice, inside the input
 * with an underscore and on the step itself. Inside the input they come after the spread, so they
 * win over keys of the same name.
 */
const source = (name: SourceName, tool: string, displayName: string, intent: string, input: Input): Step => ({
  toolName: `mcp__${name}__${tool}`.toLowerCase(),
  toolInput: { ...input, _intent: intent, _displayName: displayName },
  toolDisplayMeta: { displayName: name, category: 'source', iconDataUrl: sampleIcon(name, SOURCE_COLORS[name]) },
  displayName,
  intent,
});
/**
 * The method follows from the input: a `body` makes it POST, as for the refund, and without one it
 * is GET, as for the customer search, which passes just a `query`. `more` is spread last, so it
 * could also replace the path or the method.
 */
const api = (name: SourceName, displayName: string, intent: string, path: string, more?: Input) =>
  source(name, `api_${name}`, displayName, intent, { path, method: more?.['body'] ? 'POST' : 'GET', ...more });
const slack = (displayName: string, intent: string, channel: string, text: string) =>
  source('Slack', 'slack_send_message', displayName, intent, { channel, text });
const searchIssues = (intent: string, query: string) =>
  source('Sentry', 'sentry_search_issues', 'Search Issues', intent, { query });
/**
 * Only the first word decides the display name: 'gh pr create' gives 'GitHub', and a chain such as
 * 'git add … && git commit …' counts as 'Git' as a whole.
 */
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
/**
 * The default dots serve workflows in which the content of the edit does not matter. Like `read`,
 * this sets neither an intent nor display details.
 */
const edit = (path: string, before = '...', after = '...'): Step => ({
  toolName: 'Edit',
  toolInput: { file_path: path, old_string: before, new_string: after },
});

/**
 * One complete turn, with its activities in the order in which they ran.
 */
export interface Workflow {
  userMessage: string;
  activities: ActivityItem[];
  response: TurnResponse;
}

/**
 * Ids count from 1, as in 'simple-1', and the answer is 'simple-answer', so each workflow needs an
 * id of its own. Times lie five seconds apart and end five seconds before the module loaded: of
 * six steps the first is 30 s old and the last 5 s. The step is spread last, so a step that sets a
 * status or time of its own would override these defaults.
 */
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
    slack('Send Message', 'Post to #general', '#general', 'Hello!'),
    api('Stripe', 'List Customers', 'Fetch the customers', '/v1/customers'),
  ],
  'Everything you asked for is done.',
);

/**
 * Keeps indexes 0, 2 and 4 of `simpleMix`: reading the button, `git status` and the Slack message,
 * which is what the user's message asks for. Adding or moving a step there changes this selection.
 * The activities are the same objects with the same ids, 'simple-1', 'simple-3' and 'simple-5'.
 */
export const shortMix: Workflow = {
  userMessage: 'Read the Button component, check the git status and post to Slack.',
  activities: simpleMix.activities.filter((_, index) => index % 2 === 0),
  response: simpleMix.response,
};

/**
 * The long case, with a Markdown answer that has headings, a table and task items. The search step
 * is written out by hand, as no helper makes a `Grep` call. `String.raw` keeps the `\n` in the
 * pull request's body as two characters, the way it would be typed in a shell, whereas the `\n` in
 * the edit is a real line break. The numbers in the edit, 86400 and 3600 seconds, match the once a
 * day and every hour of the answer.
 */
export const incidentResponse = workflow(
  'incident',
  'Errors on the dashboard are spiking. Find the cause and fix it.',
  [
    source('Sentry', 'sentry_get_issue', 'Get Issue Details', 'Read the stack trace of the failed sign-ins', {
      issue_id: 'AUTH-512',
    }),
    slack('Post Alert', 'Alert the engineering team', '#incidents', '🚨 P1: the auth service answers with 500'),
    read('/src/auth/token-validator.ts'),
    { toolName: 'Grep', toolInput: { pattern: 'TokenExpiredError', path: 'src/' }, intent: 'Find where it is handled' },
    read('/config/tokens.json'),
    edit(
      '/src/auth/token-validator.ts',
      'const KEY_ROTATION_SECONDS = 86400;',
      '// AUTH-512: the provider rotates its keys every hour.\nconst KEY_ROTATION_SECONDS = 3600;',
    ),
    shell('git switch -c hotfix/auth-512', 'Create the hotfix branch'),
    shell('npm test -- auth', 'Run the authentication tests'),
    shell('git add -A && git commit -m "fix: AUTH-512" && git push -u origin HEAD', 'Commit and push the hotfix'),
    shell(
      String.raw`gh pr create --title "Fix AUTH-512" --body "## Cause\n\nStale signing keys" --label hotfix --label p1`,
      'Open the pull request',
    ),
    slack('Update Status', 'Report the fix', '#incidents', '✅ Fixed in #847: our signing keys were stale'),
    source('Sentry', 'sentry_update_issue', 'Update Issue Status', 'Mark the issue as resolving', {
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

/**
 * The list of scripts expands in place into four steps, from 'npm run lint' to 'npm run build',
 * which therefore get the ids 'deploy-5' to 'deploy-8'. With them the workflow has 16 steps, and
 * its first one is dated 80 s back.
 */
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
    searchIssues('Look for new errors', 'is:unresolved release:2.4.0'),
    slack('Send Message', 'Announce the release', '#releases', '🚀 The new sign-in is live'),
  ],
  '## Deployed\n\n| Stage | Result |\n|---|---|\n| Checks | passed |\n| Rollout | 3 of 3 ready |',
);

/**
 * Mixes mail, payments, a database query, error search, a ticket and chat in one turn.
 * `$DATABASE_URL` stays literal although it stands in a template string, since only `${` starts a
 * substitution. The answer relies on the steps: the last call creates a draft and does not send
 * it, so the closing line that nothing was sent holds true. The refunded charge 'ch_1042'
 * corresponds to the invoice listed as the duplicate.
 */
export const customerSupport = workflow(
  'support',
  'A customer writes that they were billed twice. Can you resolve it?',
  [
    api('Gmail', 'Read Email', 'Read the complaint', 'gmail/v1/users/me/messages/18c2'),
    api('Stripe', 'Search Customer', 'Find the account', '/v1/customers/search', {
      query: { query: 'email:"ada@example.com"' },
    }),
    api('Stripe', 'Get Subscription', 'Fetch the subscription', '/v1/subscriptions/sub_88'),
    api('Stripe', 'List Invoices', 'Verify the charge', '/v1/invoices', { query: { customer: 'cus_17', limit: 5 } }),
    shell(`psql "$DATABASE_URL" -c "SELECT * FROM users WHERE email = 'ada@example.com'"`, 'Query the account'),
    searchIssues('Check for errors', 'is:unresolved user.email:ada@example.com'),
    source('Tracker', 'tracker_create_task', 'Create Task', 'Open a ticket', {
      list_id: 'support',
      name: 'Duplicate charge',
      description: 'cus_17 was charged twice on 1 March.',
      priority: 2,
    }),
    slack(
      'Send Message',
      'Escalate to billing',
      '#billing-engineering',
      '⚠️ cus_17 was charged twice. Could you check the payment logs?',
    ),
    api('Stripe', 'Create Refund', 'Refund the duplicate', '/v1/refunds', {
      body: { charge: 'ch_1042', reason: 'duplicate' },
    }),
    api('Gmail', 'Create Draft', 'Draft the apology', 'gmail/v1/users/me/drafts', {
      body: {
        to: 'ada@example.com',
        subject: 'Your refund',
        body: 'We are sorry: the second charge is on its way back.',
      },
    }),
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
