/*
 * Builds whole sample chats and the sessions that hold them. Every message passes through one
 * function that numbers it from a shared counter, which gives both its id and its time, so the
 * order of calls is the order of the chat. Chats are functions, not constants: each call makes new
 * messages with new ids. The session list puts these chats together, and other helpers make chats
 * of any length.
 */
import type { Message } from '@velto/core/index';
import type { Session } from '../../../shared/types.ts';
import { SAMPLE_SESSION_ID } from './composer.ts';
import { fenced } from './texts.ts';
import { PLAYGROUND_WORKSPACE } from './workspace.ts';

const MINUTE = 60_000;
/**
 * Fixed at load, so message times and session ages count from the same moment.
 */
const now = Date.now();

/**
 * Shared by all chats in this module and never reset, which keeps ids unique across them. One call
 * of sampleSessions moves it on by 29.
 */
let count = 0;
const message = (role: Message['role'], content: string, fields: Partial<Message> = {}): Message => {
  // Counting comes first, so the first message is m1, 90 minutes less 4 seconds ago. Each further
  // one is 4 seconds later, whichever chat it belongs to.
  count += 1;
  return { id: `m${count}`, role, content, timestamp: now - 90 * MINUTE + count * 4000, ...fields };
};
/**
 * The toolUseId is read before message() raises the counter, so it is one behind the id: after m2
 * comes a tool message with id m3 and toolUseId t2. It is still unique, as each message raises the
 * counter. A failed call overrides status and result through the fields.
 */
const tool = (toolName: string, toolInput: Record<string, unknown>, fields: Partial<Message> = {}): Message =>
  message('tool', '', {
    toolUseId: `t${count}`,
    toolName,
    toolInput,
    toolStatus: 'completed',
    toolResult: 'ok',
    ...fields,
  });

/**
 * The numbers hold: 0.335 rounded per line is 0.34, and three of them make 1.02, while the sum
 * 1.005 rounded once gives 1.01. Together the text covers a list, a code block and a table.
 */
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

/**
 * Three turns: a looks around and ends in a failed test, b makes the change, c is the answer. The
 * turnId is what ties tool calls to the remark before them, so a new step needs the id of its
 * turn.
 */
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

/**
 * The age in minutes sets lastMessageAt on its own; it isn't derived from the messages.
 * messageCount likewise stays 2 unless the fields replace it, as sampleChat does.
 */
const session = (id: string, name: string, minutesAgo: number, fields: Partial<Session> = {}): Session => ({
  id,
  name,
  workspaceId: PLAYGROUND_WORKSPACE.id,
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

/**
 * Local to this module. texts.ts exports a different PLAN, so importing that one here would clash.
 */
const PLAN = `## Move to the new payment API

1. Add the new client beside the old one, behind the setting \`payments.next\`.
2. Move **refunds** first; they are few and easy to check.
3. Move payments, then delete the old client.

Nothing changes for customers until the setting is switched on.`;

/** All that an agent may ask its user for, besides permissions. */
const requests = (): Message[] => [
  message('user', 'Plan the move to the new payment API.'),
  message('auth-request', '', {
    authRequestId: 'r1',
    authRequestType: 'oauth',
    authSourceSlug: 'linear',
    authSourceName: 'Linear',
    authStatus: 'completed',
    authEmail: 'ada@example.com',
  }),
  tool('Read', { file_path: '/home/ada/shop/src/payments/client.ts' }, { turnId: 'p1' }),
  message('plan', PLAN, { turnId: 'p2', planPath: '/home/ada/shop/.velto/plans/payments.md' }),
  message('question-request', '', {
    questionRequestId: 'r2',
    questionText: 'Should refunds of the old API stay visible in the reports?',
    questionOptions: ['Yes, for a year', 'No, only new ones'],
    questionAllowFreeText: true,
    questionStatus: 'pending',
  }),
  message('auth-request', '', {
    authRequestId: 'r3',
    authRequestType: 'oauth-google',
    authSourceSlug: 'mail',
    authSourceName: 'Mail',
    authStatus: 'pending',
  }),
  message('auth-request', '', {
    authRequestId: 'r4',
    authRequestType: 'credential',
    authSourceSlug: 'stripe',
    authSourceName: 'Payments',
    authCredentialMode: 'basic',
    authPasswordRequired: false,
    authDescription: 'The test account is enough.',
    authStatus: 'pending',
  }),
];

/**
 * Backslashes are doubled because a template literal would otherwise consume them, and the formula
 * needs them. The text brings math, a table, a diagram, a quote and a task list into one message.
 */
const WRITTEN = `The index keeps, for each word $w$, the documents that hold it. Their rank is

$$
\\operatorname{score}(d) = \\sum_{w \\in q} \\log\\frac{N}{n_w} \\cdot f(w, d)
$$

| Part | Size | Grows with |
| --- | ---: | --- |
| Words | 4 MB | languages |
| Positions | 38 MB | text |

\`\`\`mermaid
flowchart LR
  Files --> Words --> Index
  Question --> Index --> Answers
\`\`\`

> Positions could be left out; phrases would then be searched in the files themselves.

- [x] Read the files
- [ ] Write the index`;

const written = (): Message[] => [
  message('user', 'Sketch a search index for our notes, briefly.'),
  message('assistant', WRITTEN),
];

/**
 * Makes four messages per turn, so longChat(3) returns 12. Both tool calls share a turnId and the
 * answer has its own: turn one uses l0 and l0-answer and asks git for v0..v1. Each turn is an
 * array, hence the flat() at the end.
 */
export const longChat = (turns: number): Message[] =>
  Array.from({ length: turns }, (_, index) => [
    message('user', `Question ${index + 1}: what changed in release ${index + 1}?`),
    tool('Read', { file_path: `/home/ada/shop/releases/${index + 1}.md` }, { turnId: `l${index}` }),
    tool('Bash', { command: `git log --oneline v${index}..v${index + 1}` }, { turnId: `l${index}` }),
    message('assistant', `Release **${index + 1}** brought a faster search and fixed \`login.ts\`.\n\n- one\n- two`, {
      turnId: `l${index}-answer`,
    }),
  ]).flat();

/**
 * Ordered from most recent to oldest, with ages in minutes: 60 * 26 is 26 hours, 60 * 24 * 9 nine
 * days. sampleBinding in messaging.ts picks sessions by position, so moving an entry changes which
 * session a binding points to.
 */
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
  session('s4', 'Sketch of a search index', 60 * 26, {
    isFlagged: true,
    sessionStatus: 'done',
    messages: written(),
    preview: 'For our notes, briefly',
  }),
  session('s5', 'Translate the onboarding mails into Hungarian and Polish', 60 * 28, { messages: shortChat() }),
  session('s6', 'Upgrade to the new payment API', 60 * 75, {
    sessionStatus: 'backlog',
    messages: requests(),
    preview: 'The old one is switched off in March',
  }),
  session('s7', 'Why is the login test flaky?', 60 * 24 * 9, { isArchived: true, messages: shortChat() }),
];

/** A chat that the mock server doesn't know, for a screen that is handed its chat. */
export const sampleChat = (messages: Message[], isProcessing: boolean): Session =>
  session(SAMPLE_SESSION_ID, 'Playground', 0, { messages, isProcessing, messageCount: messages.length });

/**
 * Question and answer belong together by index, so both arrays must keep the same order and
 * length. phoneChat alternates between exactly two pairs.
 */
const PHONE_QUESTIONS = [
  'The header covers the first message on my phone. Why?',
  'And the input, when the keyboard opens?',
];
const PHONE_ANSWERS = [
  `Two things come together:\n\n1. The header is \`fixed\`.\n2. The list ignores the safe area.\n\n${fenced('css', '.header {\n  position: sticky;\n  top: 0;\n}\n\n.messages {\n  padding-top: env(safe-area-inset-top);\n  overflow-y: auto;\n}')}`,
  `Use \`dvh\`, which follows the keyboard:\n\n${fenced('css', '.chat {\n  height: 100dvh;\n}')}`,
];

/** Two questions and their answers, over and over. */
export const phoneChat = (length: number): Message[] =>
  Array.from({ length }, (_, index) => {
    // Two messages share a round, and rounds alternate: indexes 0 and 1 give 0, 2 and 3 give 1, 4
    // and 5 give 0 again. The result is 0 or 1, which is why the lookups below can assert a value.
    const round = Math.floor(index / 2) % 2;
    // Even places are questions, odd ones answers. The length counts messages, so an odd length
    // ends on an unanswered question.
    return index % 2
      ? message('assistant', PHONE_ANSWERS[round]!, { turnId: `turn-${index}` })
      : message('user', PHONE_QUESTIONS[round]!);
  });
