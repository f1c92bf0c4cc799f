export interface ErrorContext {
  tags?: Record<string, string>;
  extra?: Record<string, unknown>;
}

type ErrorSink = (error: unknown, context: ErrorContext) => void;

const writeToConsole: ErrorSink = (error, context) => console.error('[error]', error, context);

let sink: ErrorSink = writeToConsole;

/** Every bug of a window goes through here, so that a reporting service is connected at one place. */
export const reportError = (error: unknown, context: ErrorContext = {}): void => sink(error, context);

export function setErrorSink(next: ErrorSink): () => void {
  sink = next;
  return () => {
    sink = writeToConsole;
  };
}

/** The bridge hands what nothing caught to the main process, which logs and reports it; caught bugs go the same way. */
export function passErrorsToHost(): void {
  setErrorSink((error, context) => {
    writeToConsole(error, context);
    const event = new ErrorEvent('error', { error, message: String(error) });
    window.dispatchEvent(Object.assign(event, { tags: context.tags }));
  });
}
