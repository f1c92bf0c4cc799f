/*
 * Checks that a plan's buttons are built anew when another plan takes its place in the same card.
 */
import { cleanup, render } from '@testing-library/react';
import { afterEach, expect, it } from 'vitest';
import { PlanCard } from './PlanCard.tsx';

afterEach(cleanup);

it('has buttons of its own for each plan, which ignore a click that was meant for those before', () => {
  const draw = (messageId: string) => <PlanCard canAccept messageId={messageId} text={messageId} onAccept={() => {}} />;
  const { getByRole, rerender } = render(draw('first'));
  const buttons = getByRole('contentinfo');
  expect(buttons.className).toContain('no-hasty-clicks');
  // The same component gets another `messageId`; without the footer's key React would keep the old
  // element.
  rerender(draw('second'));
  expect(getByRole('contentinfo')).not.toBe(buttons);
});
