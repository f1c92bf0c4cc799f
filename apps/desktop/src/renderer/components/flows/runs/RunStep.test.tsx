/*
 * Renders a stored step in three states and expects its failure text only in the failed one.
 */
import { cleanup, render, screen } from '@testing-library/react';
import { afterEach, expect, it } from 'vitest';
import { RunStep } from './RunStep.tsx';

afterEach(cleanup);

it.each([
  ['failed', 1],
  ['done', 0],
  ['skipped', 0],
] as const)('of a stored step that is %s, %i failure is shown', (state, count) => {
  // All three carry the failure, so the state alone decides. Without a sessionId no part that
  // reads a session is rendered.
  const step = { id: 'a', title: 'Check', state, attempt: 2, failure: 'too short' };
  render(<RunStep step={step} output="" onOpenTranscript={() => {}} />);
  expect(screen.queryAllByText('too short')).toHaveLength(count);
});
