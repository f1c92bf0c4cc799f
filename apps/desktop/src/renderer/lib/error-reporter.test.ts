/*
 * Sends one run of logged and reported errors through the console hook, then compares what was
 * still written with the error events that reached the window.
 */
import { expect, it, onTestFinished, vi } from 'vitest';
import { passErrorsToHost, reportError } from './error-reporter.ts';

it('passes logged errors on, a reported one only once, and neither noise nor logged objects', async () => {
  // Must stand before `passErrorsToHost`, which keeps the current `console.error` as its writer
  // and puts that one back at the end.
  const write = vi.spyOn(console, 'error').mockImplementation(() => {});
  const passed: unknown[] = [];
  const hear = ({ message, tags }: ErrorEvent & { tags?: object }) => passed.push({ message, ...tags });
  window.addEventListener('error', hear);
  const end = passErrorsToHost();
  onTestFinished(() => {
    end();
    write.mockRestore();
    window.removeEventListener('error', hear);
  });

  const crash = new Error('crashed');
  console.error('Caught:', crash);
  // Runs before the microtask of the line above, which then finds the error marked as reported and
  // sends no second event.
  reportError(crash, { tags: { errorSource: 'chat-input' } });
  console.error('Not saved:', { accessToken: 'secret' });
  console.error('Received `true` for a non-boolean attribute `open`.');
  console.error(new Error('theme name already registered'));
  await Promise.resolve();

  expect(write).toHaveBeenCalledTimes(5);
  expect(passed).toEqual([
    { message: 'Error: crashed', errorSource: 'chat-input' },
    { message: 'Error: Not saved:', errorSource: 'console' },
  ]);
});
