/*
 * Checks that a call with malformed data costs only its own row, not the list around it.
 */
import { cleanup, render } from '@testing-library/react';
import { afterEach, expect, it, vi } from 'vitest';
import { ActivitySteps } from './ActivitySteps.tsx';
import type { ActivityItem } from './turns.ts';

afterEach(cleanup);

const step = (id: string, more: object): ActivityItem => ({
  id,
  type: 'tool',
  status: 'completed',
  timestamp: 0,
  toolName: id,
  ...more,
});

it('keeps the steps around one that can not be drawn', () => {
  // React reports errors that a boundary catches to the console, which would clutter the test
  // output.
  vi.spyOn(console, 'error').mockImplementation(() => undefined);
  // An object stands where a text is expected; the row then falls back to its `toolName`,
  // "strange".
  const activities = [step('first', {}), step('strange', { displayName: { not: 'a name' } }), step('last', {})];
  const { container } = render(
    <ActivitySteps activities={activities} stepsByParent={new Map()} isExpanded onToggle={() => {}} />,
  );
  expect(container.textContent).toBe('firststrangelast');
});
