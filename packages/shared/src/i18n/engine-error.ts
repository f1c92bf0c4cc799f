import type { Said } from '@velto/core/said';
import { messageOf } from '../utils/message-of.ts';
import { EngineText, say } from './say.ts';

/** A failure that the user is told of. */
export class EngineError extends Error {
  readonly said: Said;

  constructor(text: EngineText, options?: ErrorOptions) {
    super(text.words, options);
    this.said = text.said;
  }
}

export const engineError = (...text: Parameters<typeof say>): EngineError => new EngineError(say(...text));

/** Why something that was tried has failed: of an error, or of what says it already. */
export const reasonOf = (thrown: unknown): EngineText =>
  new EngineText(messageOf(thrown), (thrown as { said?: Said } | null | undefined)?.said);
