/** The coding agent of one session. It speaks `agent/pi/protocol` on its standard streams. */
import { createInterface } from 'node:readline';
import { setTimeout as wait } from 'node:timers/promises';
import type { HostMessage } from '@velto/shared/agent/pi/protocol';
import { messageOf } from '@velto/shared/utils/message-of';
import { send } from './channel.ts';
import { ConversationLostError } from './conversations.ts';
import { AgentServer } from './server.ts';

const STOP_MS = 1000;

let server: AgentServer | undefined;

/** A running command would outlive this process unless its run is stopped first. */
async function exit(): Promise<void> {
  // Before `init` has finished there is no server, so the race is over at once. Otherwise a run
  // that takes longer than the limit to settle is left behind, and the process ends all the same.
  await Promise.race([server?.stopRun(), wait(STOP_MS)]);
  process.exit(0);
}

function report(error: unknown): void {
  const code = error instanceof ConversationLostError ? 'conversation_lost' : undefined;
  send({ type: 'error', message: messageOf(error), code });
}

/**
 * Lines are not queued: each is handled as soon as it is read, even while an earlier one is still
 * awaited. The host must wait for `ready` before it sends more, because until `start` has returned
 * there is no server, and messages other than `shutdown` are dropped without an answer.
 */
async function receive(line: string): Promise<void> {
  if (!line.trim()) return;
  const message = JSON.parse(line) as HostMessage;
  if (message.type === 'shutdown') return exit();
  if (message.type !== 'init') return server?.handle(message);
  server = await AgentServer.start(message);
  send({ type: 'ready', sessionId: server.storedSessionId });
}

process.on('SIGTERM', () => void exit());
process.stdout.on('error', () => void exit());
createInterface({ input: process.stdin, crlfDelay: Infinity })
  .on('line', (line) => void receive(line).catch(report))
  .on('close', () => void exit());
