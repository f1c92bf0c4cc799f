import { EngineError, say } from '@velto/shared/i18n/say';

/** The store holds the change, but its file refused it. */
export class UnsavedChangeError extends EngineError {
  constructor(reason: string) {
    super(say('engine.messaging.notSaved', { reason }));
  }
}

/** The reply to a chat, which is not told the reason: that names paths of this machine. Throws any other failure on. */
export function explainUnsaved(failure: unknown): string {
  if (!(failure instanceof UnsavedChangeError)) throw failure;
  return '⚠️ The change could not be saved. The next start of the Velto app will undo it.';
}
