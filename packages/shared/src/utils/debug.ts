import { redactSecrets } from './redact-secrets.ts';
import { hostProcess, readEnv } from './environment.ts';

export interface DebugLogger {
  debug(message: string, ...values: unknown[]): void;
  info(message: string, ...values: unknown[]): void;
  warn(message: string, ...values: unknown[]): void;
  error(message: string, ...values: unknown[]): void;
}

type MainLog = (line: string) => void;

let debugEnabled = readEnv('VELTO_DEBUG') === '1';
let mainLog: MainLog | undefined;

export function enableDebug(): void {
  debugEnabled = true;
}

/** In JSON-only mode a caller parses our output, so the logger stays silent whatever else is set. */
export function isDebugEnabled(): boolean {
  return debugEnabled && readEnv('VELTO_CLI_JSON_ONLY') !== '1';
}

/** The desktop's main process hands its log over here, since this package can't import an application. */
export function connectMainLog(write: MainLog): () => void {
  mainLog = write;
  return () => {
    if (mainLog === write) mainLog = undefined;
  };
}

export function createLogger(scope: string): DebugLogger {
  const at =
    (level: string) =>
    (message: string, ...values: unknown[]) =>
      write(scope, `${level} ${message}`, values);
  return { debug: at('DEBUG'), info: at('INFO '), warn: at('WARN '), error: at('ERROR') };
}

export function debug(message: unknown, ...values: unknown[]): void {
  write('', message, values);
}

export function formatMessage(scope: string, message: unknown, values: unknown[]): string {
  const head = scope ? `[${scope}] ` : '';
  return `${new Date().toISOString()} ${head}${redactSecrets([message, ...values].map(printValue).join(' '))}\n`;
}

/** Never throws: a repeated record reads "[Circular]" when plain JSON fails. */
export function safeStringify(value: unknown): string {
  try {
    return JSON.stringify(value) ?? String(value);
  } catch {
    return stringifyOnce(value);
  }
}

/** Writes a finished line where this process keeps its diagnostics. */
export function writeDiagnostic(line: string): void {
  const stderr = hostProcess()?.stderr;
  if (stderr) stderr.write(line);
  else console.log(line.trimEnd());
}

function write(scope: string, message: unknown, values: unknown[]): void {
  if (!isDebugEnabled()) return;
  try {
    const line = formatMessage(scope, message, values);
    mainLog?.(line.trimEnd());
    writeDiagnostic(line);
  } catch {
    // A broken pipe or a full disk must not fail the operation that only wanted to log.
  }
}

function printValue(value: unknown): string {
  // JSON shows an error as "{}".
  if (value instanceof Error) return String(value);
  return typeof value === 'object' ? safeStringify(value) : String(value);
}

function stringifyOnce(value: unknown): string {
  const seen = new WeakSet<object>();
  try {
    return JSON.stringify(value, (_key, item: unknown) => {
      if (typeof item === 'bigint') return String(item);
      if (typeof item !== 'object' || item === null) return item;
      if (seen.has(item)) return '[Circular]';
      seen.add(item);
      return item;
    });
  } catch {
    return '[Unprintable]';
  }
}
