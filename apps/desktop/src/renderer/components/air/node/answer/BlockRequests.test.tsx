/*
 * Checks how BlockRequests records a question once its block is idle: a pending one shows its text
 * alone, a cancelled one also reads "Skipped". Both cases take the PastQuestion path.
 */
import type { Message } from '@velto/core/index';
import { cleanup, render, screen } from '@testing-library/react';
import { setupI18n } from '@velto/shared/i18n/setup';
import { initReactI18next } from 'react-i18next';
import { afterEach, beforeAll, expect, it } from 'vitest';
import { AppShellProvider, type AppShellContextType } from '../../../../context/AppShellContext.tsx';
import { AirActionsContext, type AirActions } from '../../air-context.ts';
import { block } from '../../state/canvas-fixture.ts';
import { BlockRequests } from './BlockRequests.tsx';

// The void drops the result, as Vitest would call a function returned from beforeAll as a cleanup.
beforeAll(() => void setupI18n([initReactI18next]));
afterEach(cleanup);

it.each([
  ['pending', 0],
  ['cancelled', 1],
] as const)('after the end of its run a question that was %s reads "Skipped" %i times', (questionStatus, times) => {
  const question = { id: 'q', role: 'question-request', content: 'Which?', timestamp: 1, questionStatus } as Message;
  const turn = { activities: [], questions: [question], isPlanOpen: false };
  // The canvas has no groups, so PastQuestion falls back to the block's own id for the draft.
  const air = { getState: () => ({ canvas: { blocks: [] } }) } as unknown as AirActions;
  const shell = { getDraft: () => '', onInputChange() {}, workspaces: [] } as unknown as AppShellContextType;
  render(
    <AppShellProvider value={shell}>
      <AirActionsContext value={air}>
        <BlockRequests block={block('b', { status: 'idle' })} turn={turn} />
      </AirActionsContext>
    </AppShellProvider>,
  );
  // The question's title attribute repeats it, but getAllByText looks at text content and so finds
  // it once.
  expect(screen.getAllByText('Which?')).toHaveLength(1);
  expect(screen.queryAllByText('Skipped')).toHaveLength(times);
});
