/*
 * Opens the reader on one block that has a stored answer and counts how often that answer is on
 * screen. A finished block shows it; a running one must not, because the text belongs to the run
 * before.
 */
import { cleanup, render, screen } from '@testing-library/react';
import type { AirBlockStatus } from '@velto/shared/air/spec';
import { afterEach, expect, it } from 'vitest';
import { AppShellProvider, type AppShellContextType } from '../../../../context/AppShellContext.tsx';
import { AirContext } from '../../air-context.ts';
import { block } from '../../state/canvas-fixture.ts';
import type { UseAirCanvasResult } from '../../use-air-canvas.ts';
import { AirAnswerReader } from './AirAnswerReader.tsx';

afterEach(cleanup);

it.each<[AirBlockStatus, number]>([
  ['done', 1],
  ['running', 0],
])('of a block that is %s the stored answer is read %i times', (status, times) => {
  // The output is there in both cases, so only the status can hide it.
  const air = { canvas: { blocks: [block('a', { status })] }, outputs: { a: 'Last week' } };
  render(
    <AppShellProvider value={{ workspaces: [] } as unknown as AppShellContextType}>
      <AirContext value={air as unknown as UseAirCanvasResult}>
        <AirAnswerReader blockIds={['a']} onClose={() => {}} />
      </AirContext>
    </AppShellProvider>,
  );
  // queryAllByText gives an empty list where getAllByText would throw, which the case of 0 needs.
  expect(screen.queryAllByText('Last week')).toHaveLength(times);
});
