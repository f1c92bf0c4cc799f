import { ERROR_DEFINITIONS } from '@velto/shared/agent/errors/definitions';
import { getLlmConnection } from '@velto/shared/config/llm/llm-connection-store';
import type { ManagedSession } from '../types.ts';
import { ConnectionError } from './connection-error.ts';

/** A conversation must not go to another account before its user knows. */
export class ConnectionRemovedError extends ConnectionError {
  constructor(replacementName: string) {
    const { message } = ERROR_DEFINITIONS.connection_removed;
    super('connection_removed', { message: message.replace('{{name}}', () => replacementName) });
  }
}

export const hasRemovedConnection = ({ llmConnection }: Pick<ManagedSession, 'llmConnection'>): boolean =>
  llmConnection !== undefined && !getLlmConnection(llmConnection);
