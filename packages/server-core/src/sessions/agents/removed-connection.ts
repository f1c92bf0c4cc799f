import type { AgentEvent } from '@velto/shared/agent/backend/types';
import { ERROR_DEFINITIONS } from '@velto/shared/agent/errors/definitions';
import { getLlmConnection } from '@velto/shared/config/llm/llm-connection-store';
import type { ManagedSession } from '../types.ts';

/** A conversation must not go to another account before its user knows. */
export class ConnectionRemovedError extends Error {
  readonly event: AgentEvent;

  constructor(replacementName: string) {
    const definition = ERROR_DEFINITIONS.connection_removed;
    const message = definition.message.replace('{{name}}', () => replacementName);
    super(message);
    this.event = { type: 'typed_error', error: { code: 'connection_removed', ...definition, message } };
  }
}

export const hasRemovedConnection = ({ llmConnection }: Pick<ManagedSession, 'llmConnection'>): boolean =>
  llmConnection !== undefined && !getLlmConnection(llmConnection);
