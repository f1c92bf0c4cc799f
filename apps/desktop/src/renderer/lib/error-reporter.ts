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

/** Warnings of libraries that say nothing about a bug of ours. */
const NOISE = /Received `(true|false|%s)` for a non-boolean attribute|theme name already registered/;

/** The bridge hands what nothing caught to the main process, which logs and reports it; caught bugs go the same way. */
function passToHost(error: unknown, tags: ErrorContext['tags']): void {
  const message = String(error);
  if (NOISE.test(message)) return;
  window.dispatchEvent(Object.assign(new ErrorEvent('error', { error, message }), { tags }));
}

/** A line without an error gets one, whose frames tell where it was logged. Objects may hold anything, and stay out. */
const errorOfLine = (values: unknown[]): Error =>
  values.find((value) => value instanceof Error) ??
  new Error(values.filter((value) => typeof value === 'string').join(' '));

/** Covers reported bugs and every line that is logged as an error. Answers the function that ends it. */
export function passErrorsToHost(): () => void {
  const write = console.error;
  const reported = new WeakSet<Error>();
  const resetSink = setErrorSink((error, context) => {
    write('[error]', error, context);
    if (error instanceof Error) reported.add(error);
    passToHost(error, context.tags);
  });
  console.error = (...values: unknown[]) => {
    write(...values);
    const error = errorOfLine(values);
    // React logs an error just before its boundary reports it, and only the boundary knows the tags.
    queueMicrotask(() => {
      if (!reported.has(error)) passToHost(error, { errorSource: 'console' });
    });
  };
  return () => {
    console.error = write;
    resetSink();
  };
}
