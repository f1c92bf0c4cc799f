/*
 * Holds what the hosting process may supply to sessions: platform services, and hooks for starts,
 * stops and failures. Both are module variables read anew at each use, so loggers and hooks follow
 * what was set last. Until then a console logger and default hooks serve, of which only the one
 * for failures does anything.
 */
import { createConsoleLogger } from '../platform/console-logger.ts';
import type { Logger, LogScope, PlatformServices } from '../platform/types.ts';

interface ErrorContext {
  /** As in "auth-retry" or "chat-queue". */
  errorSource: string;
  sessionId?: string;
}

/** What the hosting process does when sessions start, stop or fail. */
interface SessionRuntimeHooks {
  updateBadgeCount(unreadSessions: number): void;
  /** Every start is matched by exactly one stop, so the host may count them. */
  onSessionStarted(): void;
  onSessionStopped(): void;
  captureException(error: unknown, context: ErrorContext): void;
}

let platform: PlatformServices | undefined;
const consoleLogger = createConsoleLogger();

export function setSessionPlatform(services: PlatformServices): void {
  platform = services;
}

export const sessionPlatform = (): PlatformServices | undefined => platform;
/**
 * A scope without a logger of its own uses the platform's general one, and the console when there
 * is none.
 */
const loggerOf = (scope: LogScope): Logger => platform?.scopedLoggers?.[scope] ?? platform?.logger ?? consoleLogger;
export const sessionLogger = (): Logger => loggerOf('session');
export const agentLogger = (): Logger => loggerOf('agent');

function captureException(error: unknown, { errorSource, sessionId }: ErrorContext): void {
  const failure = error instanceof Error ? error : new Error(String(error));
  if (platform?.captureError) return platform.captureError(failure);
  sessionLogger().error('Unexpected failure:', { errorSource, sessionId }, failure);
}

const defaults: SessionRuntimeHooks = {
  updateBadgeCount: () => {},
  onSessionStarted: () => {},
  onSessionStopped: () => {},
  captureException,
};

let hooks = defaults;

export function setSessionRuntimeHooks(given: Partial<SessionRuntimeHooks>): void {
  // Builds on the defaults, not on the current hooks, so a second call drops what the first one
  // gave.
  hooks = { ...defaults, ...given };
}

export const sessionRuntimeHooks = (): SessionRuntimeHooks => hooks;
