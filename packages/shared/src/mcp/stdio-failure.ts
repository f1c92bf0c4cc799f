import { stripVTControlCharacters } from 'node:util';
import { type EngineText, say } from '../i18n/say.ts';

export interface StdioAttempt {
  command: string;
  phase: 'connect' | 'list-tools';
  idleMs: number;
  ceilingMs: number;
  listMs: number;
  /** The end of what the server wrote to its standard error. */
  stderr: string;
}

const TAIL_LENGTH = 500;
const FRAMING_HINT =
  'Check that the server speaks newline-delimited JSON-RPC (MCP stdio spec) on stdout, not LSP-style Content-Length framing.';
const COMMAND_HINT =
  'Check that the command actually launches an MCP server (not just a package installer or build step).';

/** Why a program could not be started, where that is what the message says. */
export function describeLaunchFailure(message: string, command: string): EngineText | undefined {
  if (/ENOENT|not found/.test(message)) {
    return say('engine.source.commandMissing', { command });
  }
  if (!/EACCES|permission denied/.test(message)) return undefined;
  return say('engine.source.commandDenied', { command });
}

/** What a server said last, which mostly tells why it ended. */
export const lastWordsIn = (stderr: string): string => stripVTControlCharacters(stderr).trim().slice(-TAIL_LENGTH);

export function quoteLastWords(stderr: string): string {
  const lastWords = lastWordsIn(stderr);
  return lastWords && `\nstderr (tail):\n${lastWords}`;
}

/** For logs: servers print their settings behind it, secrets among them. */
export const firstLineOf = (failure: string): string => failure.split('\n', 1)[0]!;

/** Why a local server failed its test, in words that say what to try. */
export function describeStdioFailure(message: string, attempt: StdioAttempt): string {
  const { command, phase, listMs } = attempt;
  const launchFailure = describeLaunchFailure(message, command);
  if (launchFailure) return launchFailure.words;

  const tail = quoteLastWords(attempt.stderr);
  const isTimeout = message.includes('Timeout');
  if (phase === 'list-tools') return (isTimeout ? `tools/list did not respond within ${listMs}ms.` : message) + tail;
  if (isTimeout) return describeConnectTimeout(message, attempt, Boolean(tail)) + tail;
  return `MCP initialize failed: ${message}. ${FRAMING_HINT}${tail}`;
}

function describeConnectTimeout(message: string, { idleMs, ceilingMs }: StdioAttempt, hasOutput: boolean): string {
  if (message.includes('stderr silence')) {
    const silent = hasOutput ? '' : ' and the server produced no stderr output';
    return `MCP initialize not acknowledged within ${idleMs}ms of stderr silence${silent}. ${FRAMING_HINT}`;
  }
  if (!message.includes('ceiling')) return `MCP initialize did not complete within ${ceilingMs}ms.`;
  const what = hasOutput
    ? `kept emitting startup output for ${ceilingMs}ms but never completed`
    : `hit the ${ceilingMs}ms connect ceiling without completing`;
  return `MCP server ${what} the \`initialize\` handshake. ${COMMAND_HINT}`;
}
