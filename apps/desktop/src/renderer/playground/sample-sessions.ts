import type { Message } from '@velto/core/index';
import type { Session } from '../../shared/types.ts';

const MINUTE = 60_000;
const now = Date.now();

let count = 0;
const message = (role: Message['role'], content: string, fields: Partial<Message> = {}): Message => {
  count += 1;
  return { id: `m${count}`, role, content, timestamp: now - 90 * MINUTE + count * 4000, ...fields };
};
const tool = (toolName: string, toolInput: Record<string, unknown>, fields: Partial<Message> = {}): Message =>
  message('tool', '', {
    toolUseId: `t${count}`,
    toolName,
    toolInput,
    toolStatus: 'completed',
    toolResult: 'ok',
    ...fields,
  });

const ANSWER = `The totals were rounded **before** they were added up, so three lines of 0.335 gave 1.02 in place of 1.01.

I changed two things:

1. \`src/invoice/total.ts\` adds in cents and rounds once, at the end.
2. The test for mixed tax rates now covers the case you described.

\`\`\`ts
export function total(lines: Line[]): Money {
  const cents = lines.reduce((sum, line) => sum + line.amount * line.quantity, 0);
  return Money.fromCents(Math.round(cents)); // once, at the end
}
\`\`\`

| Case | Before | Now |
| --- | ---: | ---: |
| Three lines of 0.335 | 1.02 | **1.01** |
| Mixed tax rates | 118.99 | **119.00** |

All 48 tests pass. Invoices that were already sent keep their old totals; tell me if they should be corrected as well.`;

const history = (): Message[] => [
  message('user', 'Some invoice totals are off by a cent. Can you find out why?'),
  message('assistant', "I'll look at how the totals are computed first.", { isIntermediate: true, turnId: 'a' }),
  tool('Glob', { pattern: 'src/invoice/**/*.ts' }, { turnId: 'a' }),
  tool('Read', { file_path: '/home/ada/shop/src/invoice/total.ts' }, { turnId: 'a' }),
  tool('Read', { file_path: '/home/ada/shop/src/invoice/money.ts' }, { turnId: 'a' }),
  tool('Grep', { pattern: 'Math\\.round' }, { turnId: 'a' }),
  tool(
    'Bash',
    { command: 'npm test -- invoice' },
    { turnId: 'a', toolStatus: 'error', toolResult: 'Error: 1 test failed' },
  ),
  message('assistant', 'The rounding happens on every line. That explains it; I will round once instead.', {
    isIntermediate: true,
    turnId: 'b',
  }),
  tool(
    'Edit',
    {
      file_path: '/home/ada/shop/src/invoice/total.ts',
      old_string:
        'export function total(lines: Line[]): Money {\n  return lines.map(round).reduce(add, Money.zero);\n}',
      new_string:
        'export function total(lines: Line[]): Money {\n  const cents = lines.reduce((sum, line) => sum + line.amount * line.quantity, 0);\n  return Money.fromCents(Math.round(cents));\n}',
    },
    { turnId: 'b' },
  ),
  tool(
    'Write',
    {
      file_path: '/home/ada/shop/src/invoice/total.test.ts',
      content: "import { total } from './total.ts';\n\ntest('rounds once', () => {});\n",
    },
    { turnId: 'b' },
  ),
  tool('Bash', { command: 'npm test' }, { turnId: 'b', toolResult: 'Tests  48 passed (48)' }),
  message('assistant', ANSWER, { turnId: 'c' }),
];

const session = (id: string, name: string, minutesAgo: number, fields: Partial<Session> = {}): Session => ({
  id,
  name,
  workspaceId: 'ws_1',
  workspaceName: 'Shop',
  lastMessageAt: now - minutesAgo * MINUTE,
  messages: [],
  isProcessing: false,
  messageCount: 2,
  lastFinalMessageId: 'x',
  ...fields,
});

const shortChat = (): Message[] => [
  message('user', 'What does the deploy script do when the health check fails?'),
  message('assistant', 'It rolls back to the previous release and posts the log to the channel named in `deploy.yml`.'),
];

export const longChat = (turns: number): Message[] =>
  Array.from({ length: turns }, (_, index) => [
    message('user', `Question ${index + 1}: what changed in release ${index + 1}?`),
    tool('Read', { file_path: `/home/ada/shop/releases/${index + 1}.md` }, { turnId: `l${index}` }),
    tool('Bash', { command: `git log --oneline v${index}..v${index + 1}` }, { turnId: `l${index}` }),
    message('assistant', `Release **${index + 1}** brought a faster search and fixed \`login.ts\`.\n\n- one\n- two`, {
      turnId: `l${index}-answer`,
    }),
  ]).flat();

export const sampleSessions = (): Session[] => [
  session('s1', 'Invoice totals off by a cent', 3, {
    messages: history(),
    sessionStatus: 'needs-review',
    preview: 'Some invoice totals are off by a cent. Can you find out why?',
  }),
  session('s2', 'Move the image cache to disk', 14, {
    isProcessing: true,
    messages: shortChat(),
    preview: 'The cache takes 2 GB of memory on the small servers',
  }),
  session('s3', 'Weekly summary for the team', 55, {
    hasUnread: true,
    messages: shortChat(),
    preview: 'Read the merged pull requests of this week and write a summary',
  }),
  session('s4', 'Why is the login test flaky?', 60 * 26, {
    isFlagged: true,
    sessionStatus: 'done',
    messages: shortChat(),
    preview: 'It fails about once in twenty runs',
  }),
  session('s5', 'Translate the onboarding mails into Hungarian and Polish', 60 * 28, { messages: shortChat() }),
  session('s6', 'Upgrade to the new payment API', 60 * 75, {
    sessionStatus: 'backlog',
    messages: shortChat(),
    preview: 'The old one is switched off in March',
  }),
  session('s7', 'Sketch of a search index', 60 * 24 * 9, { isArchived: true, messages: shortChat() }),
];
