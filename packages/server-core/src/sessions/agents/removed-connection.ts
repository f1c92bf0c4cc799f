/*
 * Tells when the connection that a session names is no longer in the settings, and holds the error
 * that names its replacement to the user.
 */
import { getLlmConnection } from '@velto/shared/config/llm/llm-connection-store';
import { say } from '@velto/shared/i18n/say';
import type { ManagedSession } from '../types.ts';
import { ConnectionError } from './connection-error.ts';

/** A conversation must not go to another account before its user knows. */
export class ConnectionRemovedError extends ConnectionError {
  constructor(replacementName: string) {
    super('connection_removed', { message: say('engine.connectionRemoved.message', { name: replacementName }) });
  }
}

/**
 * A session that names no connection has lost none, so it gives false.
 */
export const hasRemovedConnection = ({ llmConnection }: Pick<ManagedSession, 'llmConnection'>): boolean =>
  llmConnection !== undefined && !getLlmConnection(llmConnection);
