import type { StoredMessage } from '@velto/core/index';

const TASKS = ['Fix', 'Review', 'Explain', 'Speed up', 'Test', 'Document', 'Simplify'];
const SUBJECTS = ['the invoice export', 'the sign-in form', 'the search index', 'the nightly import', 'the price list'];
const MESSAGES_PER_TURN = 4;

export const sampleTitle = (number: number): string =>
  `${TASKS[number % TASKS.length]} ${SUBJECTS[number % SUBJECTS.length]} (${number + 1})`;

/** Turns of a question, two tool calls and an answer with a list and code; one message a second until `end`. */
export function sampleMessages(length: number, end: number): StoredMessage[] {
  return Array.from({ length }, (_, index) => {
    const timestamp = end - (length - 1 - index) * 1000;
    const turn = Math.floor(index / MESSAGES_PER_TURN);
    return { id: `msg-${timestamp}-${index}`, timestamp, ...stepOfTurn(turn, index % MESSAGES_PER_TURN) };
  });
}

function stepOfTurn(turn: number, step: number): Omit<StoredMessage, 'id' | 'timestamp'> {
  if (step === 0) return { type: 'user', content: `${sampleTitle(turn)}, and tell me what you changed.` };
  const turnId = `turn-${turn}`;
  if (step === 3) return { type: 'assistant', content: answer(turn), turnId };
  const call =
    step === 1
      ? { toolName: 'Read', toolInput: { file_path: `/project/src/step-${turn}.ts` }, toolResult: code(turn).repeat(6) }
      : { toolName: 'Bash', toolInput: { command: 'npm test' }, toolResult: '✓ sums the open items\n'.repeat(30) };
  return { type: 'tool', content: '', turnId, toolUseId: `call-${turn}-${step}`, toolStatus: 'completed', ...call };
}

const code = (turn: number) => `export function total${turn}(items: Item[]): number {
  const open = items.filter((item) => !item.isPaid);
  return open.reduce((sum, item) => sum + item.price * item.count, ${turn});
}
`;

const answer = (turn: number) => `The sum in \`step-${turn}.ts\` counted **paid items** too. I changed two things:

- Paid items are left out before the sum is taken.
- A test covers the empty list.

\`\`\`ts
${code(turn)}\`\`\`

All tests pass (answer ${turn + 1}).`;
