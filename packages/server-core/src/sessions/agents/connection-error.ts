import type { AgentEvent } from '@velto/shared/agent/backend/types';
import type { ErrorDraft } from '@velto/shared/agent/errors';
import { ERROR_DEFINITIONS } from '@velto/shared/agent/errors/definitions';
import { say, tell } from '@velto/shared/i18n/say';
import { getLlmConnection } from '@velto/shared/config/llm/llm-connection-store';
import type { ManagedSession } from '../types.ts';

/** Nothing was sent, and the chat offers what the user can do about it. */
export class ConnectionError extends Error {
  readonly event: AgentEvent;

  constructor(code: 'connection_removed' | 'signed_out', details: Partial<ErrorDraft>) {
    const error = tell({ code, ...ERROR_DEFINITIONS[code], ...details });
    super(error.message);
    this.event = { type: 'typed_error', error };
  }
}

/** A conversation must not go to another account before its user knows. */
export class ConnectionRemovedError extends ConnectionError {
  constructor(replacementName: string) {
    super('connection_removed', { message: say('engine.connectionRemoved.message', { name: replacementName }) });
  }
}

export const hasRemovedConnection = ({ llmConnection }: Pick<ManagedSession, 'llmConnection'>): boolean =>
  llmConnection !== undefined && !getLlmConnection(llmConnection);
