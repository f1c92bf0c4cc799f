import type { ActivityItem, TurnResponse } from '@velto/ui';

export function createCircleIcon(color: string): string {
  const svg = `<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 16 16"><circle cx="8" cy="8" r="7" fill="${color}"/></svg>`;
  return `data:image/svg+xml;base64,${btoa(svg)}`;
}

const SOURCE_COLORS = { Slack: '#8b5cf6', Gmail: '#ef4444', Stripe: '#6366f1', Sentry: '#a21caf', Tracker: '#10b981' };

type Step = Partial<ActivityItem>;

const source = (name: keyof typeof SOURCE_COLORS, displayName: string, intent: string): Step => ({
  toolName: `mcp__${name}__${displayName.replaceAll(' ', '_')}`.toLowerCase(),
  toolInput: { _intent: intent, _displayName: displayName },
  toolDisplayMeta: { displayName: name, category: 'source', iconDataUrl: createCircleIcon(SOURCE_COLORS[name]) },
  displayName,
  intent,
});
const shell = (command: string, intent: string): Step => ({
  toolName: 'Bash',
  toolInput: { command, description: intent },
  intent,
});
const read = (path: string): Step => ({ toolName: 'Read', toolInput: { file_path: path } });
const edit = (path: string): Step => ({
  toolName: 'Edit',
  toolInput: { file_path: path, old_string: 'user.name', new_string: 'user?.name' },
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
    timestamp: index * 5000,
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
    source('Slack', 'Send Message', 'Post to #general'),
    source('Stripe', 'List Customers', 'Fetch the customers'),
  ],
  'Everything you asked for is done.',
);

export const incidentResponse = workflow(
  'incident',
  'Errors on the dashboard are spiking. Find the cause and fix it.',
  [
    source('Sentry', 'Search Issues', 'Find the new errors'),
    source('Sentry', 'Get Issue', 'Read the stack trace'),
    source('Slack', 'Send Message', 'Tell #incidents'),
    shell('git log --since=1.day', 'List recent changes'),
    { toolName: 'Grep', toolInput: { pattern: 'user.name' }, intent: 'Find the failing access' },
    read('/src/dashboard/Header.tsx'),
    edit('/src/dashboard/Header.tsx'),
    shell('npm test', 'Run the tests'),
    shell('git commit -am "Allow guests"', 'Commit the fix'),
    shell('gh pr create --fill', 'Open a pull request'),
    source('Sentry', 'Update Issue', 'Mark it resolved'),
    source('Slack', 'Send Message', 'Announce the fix'),
  ],
  '## Incident resolved\n\nGuests have no `user`, and the header read its name.\n\n- **Fix:** the header allows guests.\n- **Next:** review the pull request.',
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
    source('Gmail', 'Read Email', 'Read the complaint'),
    source('Stripe', 'Search Customer', 'Find the account'),
    source('Stripe', 'Get Subscription', 'Fetch the subscription'),
    source('Stripe', 'List Invoices', 'Verify the charge'),
    shell('psql "$DATABASE_URL" -f account.sql', 'Query the account'),
    source('Sentry', 'Search Issues', 'Check for errors'),
    source('Tracker', 'Create Task', 'Open a ticket'),
    source('Slack', 'Send Message', 'Escalate to billing'),
    source('Stripe', 'Create Refund', 'Refund the duplicate'),
    source('Gmail', 'Create Draft', 'Draft the apology'),
  ],
  '## Case resolved\n\n1. **Refunded** the duplicate `in_1042`.\n2. **Escalated** to billing.\n3. **Drafted** an apology for you to send.',
);
