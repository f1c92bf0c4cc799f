import { strictEqual } from 'node:assert';
import { RPC_CHANNELS as C } from '@velto/shared/protocol/channels';
import { startChatServer, turnsIn, type ChatServer } from '../lib/chat-server.ts';

/** Branches a long chat in its middle, on both agent programs, and looks at what their model is sent. */
export default async function run(): Promise<string[]> {
  const lines: string[] = [];
  for (const protocol of ['anthropic', 'openai'] as const) {
    const branchMs = await branchInTheMiddle(protocol, 100);
    lines.push(`${protocol}: a branch at turn 50 of 100 knows exactly its history; made in ${branchMs.toFixed(0)} ms`);
  }
  return lines;
}

/** Throws when an agent knows more or less than its session shows. Gives the time that making a branch took. */
export async function branchInTheMiddle(protocol: 'anthropic' | 'openai', turns: number): Promise<number> {
  const chat = await startChatServer(protocol);
  try {
    const { id: parent } = await chat.create({ name: 'Parent' });
    for (let turn = 1; turn <= turns; turn++) await chat.ask(parent, turn);
    const middle = Math.floor(turns / 2);
    const knows = async (id: string, number: number, earlier: string, isSeeded = false) => {
      const sent = await chat.ask(id, number);
      strictEqual(turnsIn(sent), `${earlier} q${number}`);
      strictEqual(/<branch_|<conversation_recovery/.test(sent), isSeeded, `Question ${number}: retold or forked`);
    };

    const start = performance.now();
    const branch = await branchAt(chat, parent, `answer-${middle}`);
    const branchMs = performance.now() - start;
    await knows(branch, 1001, upTo(middle));
    await knows(branch, 1002, `${upTo(middle)} q1001 a1001`);

    // A branch of the branch, at a question that both copied.
    await knows(await branchAt(chat, branch, 'question-2'), 2001, 'q1 a1 q2', true);

    // A copy on the same server, beside which the original goes on.
    const bundle = await chat.window.invoke(C.sessions.EXPORT, parent);
    const copy = await chat.window.invoke<{ sessionId: string }>(C.sessions.IMPORT, chat.workspaceId, bundle, 'fork');
    await knows(parent, 3001, upTo(turns));
    await knows(copy.sessionId, 4001, upTo(turns));
    await knows(parent, 3002, `${upTo(turns)} q3001 a3001`);
    return branchMs;
  } finally {
    await chat.close();
  }
}

const upTo = (turns: number) => Array.from({ length: turns }, (_, index) => `q${index + 1} a${index + 1}`).join(' ');

async function branchAt(chat: ChatServer, parentId: string, content: string): Promise<string> {
  const { messages } = await chat.load(parentId);
  const { id } = messages.find((message) => message.content === content)!;
  return (await chat.create({ name: 'Branch', branchFromSessionId: parentId, branchFromMessageId: id })).id;
}
