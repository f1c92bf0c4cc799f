/*
 * Plays one fixed turn on timers: an opening text, seven tool calls, the last of which needs
 * permission, then the answer and a closing event. Its events go through send, which checks
 * isStopped each time. A stopped turn is therefore not aborted: the script runs on through its
 * remaining waits but emits nothing more.
 */
import type { SessionEvent, SessionEventOf, SessionEventType } from '@velto/shared/protocol/sessions';

export type Emit = (event: SessionEvent) => void;
/**
 * What is left for a caller to fill in, as send adds the type and the session id.
 */
type Fields<Type extends SessionEventType> = Omit<SessionEventOf<Type>, 'type' | 'sessionId'>;

const wait = (ms: number) => new Promise((resolve) => setTimeout(resolve, ms));

const OPENING = 'I will check how the server shuts down, then change the order.';
const ANSWER = `The server now waits for open requests before it closes the database.

- New requests get a **503** with a \`Retry-After\` header.
- Open ones have ten seconds to finish.

\`\`\`ts
process.on('SIGTERM', async () => {
  server.close();
  await drain(requests, { timeout: 10_000 });
  await database.end();
});
\`\`\`

You can try it with \`npm run trial -- shutdown\`.`;

interface MockTurn {
  sessionId: string;
  emit: Emit;
  /** Settles with the user's answer to the permission question. */
  askPermission: (command: string) => Promise<boolean>;
  isStopped: () => boolean;
}

/** A turn as the engine reports one: text, tool calls, a question, an answer in small pieces. */
export async function playTurn({ sessionId, emit, askPermission, isStopped }: MockTurn): Promise<void> {
  const startedAt = Date.now();
  // One id for each response of the model: its text and the calls that follow it.
  let turnId = '';
  let calls = 0;
  const send = <Type extends SessionEventType>(type: Type, fields: Fields<Type>) =>
    isStopped() || emit({ type, sessionId, ...fields } as unknown as SessionEvent);
  const say = async (text: string, isIntermediate: boolean) => {
    // The count of calls so far tells the responses apart: the opening ends in -0, the final
    // answer in -7.
    turnId = `turn-${startedAt}-${calls}`;
    // Cuts the text into pieces of at most nine characters, line breaks included, which a dot
    // would not match. The 62 characters of the opening make seven pieces, so it takes 7 × 22 =
    // 154 ms.
    for (const delta of text.match(/[\s\S]{1,9}/g) ?? []) {
      // Leaves early so that a stopped text does not wait for its remaining pieces.
      if (isStopped()) return;
      send('text_delta', { delta, turnId });
      await wait(22);
    }
    send('text_complete', { text, isIntermediate, turnId, messageId: `a-${turnId}`, timestamp: Date.now() });
  };
  const callTool = async (
    toolName: string,
    toolInput: Record<string, unknown>,
    ms: number,
    run?: () => Promise<string>,
  ) => {
    calls += 1;
    const toolUseId = `${turnId}-${calls}`;
    send('tool_start', { toolUseId, toolName, toolInput, turnId, timestamp: Date.now() });
    await wait(ms);
    // The result is 'ok' unless the call brings its own function, which starts only after the
    // wait.
    const result = (await run?.()) ?? 'ok';
    // Failure is read from the text, so the denial returned by the Bash call has to begin with
    // this word.
    const isError = result.startsWith('Denied');
    send('tool_result', { toolUseId, toolName, result, isError, turnId, timestamp: Date.now() });
  };

  await wait(700);
  await say(OPENING, true);
  await callTool('Grep', { pattern: 'SIGTERM' }, 300);
  await callTool('Read', { file_path: '/home/ada/shop/src/server.ts' }, 250);
  await callTool('Read', { file_path: '/home/ada/shop/src/database.ts' }, 250);
  await callTool('Read', { file_path: '/home/ada/shop/src/requests.ts' }, 250);
  await callTool('Glob', { pattern: 'test/**/*.ts' }, 250);
  await callTool(
    'Edit',
    {
      file_path: '/home/ada/shop/src/server.ts',
      old_string: 'await database.end();\nserver.close();',
      new_string: 'server.close();\nawait drain(requests, { timeout: 10_000 });\nawait database.end();',
    },
    300,
  );
  // The tool counts as started while the question is open, and its result follows the user's
  // answer. A denial marks the call as failed, but the turn still goes on to its final text.
  await callTool('Bash', { command: 'npm test -- server' }, 100, async () => {
    const isAllowed = await askPermission('npm test -- server');
    return isAllowed ? 'Tests  12 passed (12)' : 'Denied by the user';
  });
  await say(ANSWER, false);
  send('complete', { hasUnread: false });
}
