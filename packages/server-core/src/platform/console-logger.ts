/*
 * Writes log lines to the terminal: the time, the level and the values joined by spaces, the
 * latter passed through redactSecrets. Warnings and errors go to stderr, the rest to stdout.
 */
import { redactSecrets } from '@velto/shared/utils/redact-secrets';
import type { Logger } from './types.ts';

type Level = 'INFO' | 'WARN' | 'ERROR' | 'DEBUG';

/** JSON shows an error as "{}", which would hide the one thing the line is for. */
function textOf(value: unknown): string {
  if (value instanceof Error) return value.stack ?? `${value.name}: ${value.message}`;
  if (typeof value !== 'object') return String(value);
  try {
    // JSON.stringify gives undefined when an object's toJSON does, and throws for cycles and a
    // BigInt inside; both cases fall back to String.
    return JSON.stringify(value) ?? String(value);
  } catch {
    return String(value);
  }
}

const line = (level: Level, values: unknown[]) =>
  `${new Date().toISOString()} ${level.padEnd(5)} ${redactSecrets(values.map(textOf).join(' '))}\n`;

/**
 * Asked at each debug call, so a change of the environment counts from the next line on.
 */
const debugEnabled = () => process.env.VELTO_DEBUG === 'true' || process.env.VELTO_IS_PACKAGED !== 'true';

export function createConsoleLogger(): Logger {
  const write =
    (stream: NodeJS.WriteStream, level: Level) =>
    (...values: unknown[]) => {
      stream.write(line(level, values));
    };
  const debug = write(process.stdout, 'DEBUG');
  return {
    info: write(process.stdout, 'INFO'),
    warn: write(process.stderr, 'WARN'),
    error: write(process.stderr, 'ERROR'),
    debug: (...values) => {
      if (debugEnabled()) debug(...values);
    },
  };
}
