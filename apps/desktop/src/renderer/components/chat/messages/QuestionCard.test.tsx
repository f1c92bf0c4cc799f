/*
 * Checks where a half-written answer ends up once its question closes. Each case types into the
 * card, may press a button, then renders the question as closed and compares two drafts: the
 * composer's and the answer's. A real `DraftKeeper` stands behind a partial shell, so the text
 * takes the same way through the hooks as in use.
 */
import type { Message } from '@velto/core/index';
import { cleanup, fireEvent, render, screen } from '@testing-library/react';
import { setupI18n } from '@velto/shared/i18n/setup';
import { initReactI18next } from 'react-i18next';
import { afterEach, beforeAll, expect, it, vi } from 'vitest';
import { AppShellProvider, type AppShellContextType } from '../../../context/AppShellContext.tsx';
import { DraftKeeper } from '../../../lib/drafts/draft-keeper.ts';
import { QuestionCard } from './QuestionCard.tsx';

beforeAll(() => void setupI18n([initReactI18next]));
afterEach(cleanup);

// The columns are the case, the button pressed, the answer that arrives and the composer's text
// afterwards. "Half an ans" begins "Half an answer", so it counts as sent and is dropped; it does
// not begin "The old one", so it is added below "Well then" after a blank line.
it.each([
  ['the agent withdraws it', undefined, undefined, 'Well then\n\nHalf an ans'],
  ['they pass over it', 'Skip', undefined, 'Well then'],
  ['their answer is sent', 'Send', 'Half an ans', 'Well then'],
  ['they finish it in another window', undefined, 'Half an answer', 'Well then'],
  ['another answer comes from elsewhere', undefined, 'The old one', 'Well then\n\nHalf an ans'],
] as const)(
  'who writes to a question goes on in the composer when %s: %s, %s, %j',
  (_, press, questionAnswer, left) => {
    // The answer goes through without an error, so the card's way back after a failure is not
    // exercised here.
    vi.stubGlobal('desktopAPI', { answerQuestion: async () => undefined, setDraft: async () => null });
    const drafts = new DraftKeeper();
    drafts.setText('s', 'Well then');
    const { setText, getText, giveBack } = drafts;
    const shell = {
      getDraft: getText,
      onInputChange: setText,
      giveBackInput: giveBack,
    } as Partial<AppShellContextType>;
    const question = (state: Partial<Message>) => (
      <AppShellProvider value={shell as AppShellContextType}>
        <QuestionCard sessionId="s" message={{ id: 'q', content: 'Which?', ...state } as Message} />
      </AppShellProvider>
    );
    const { rerender } = render(question({ questionStatus: 'pending' }));
    fireEvent.change(screen.getByRole('textbox'), { target: { value: 'Half an ans' } });
    if (press) fireEvent.click(screen.getByRole('button', { name: press }));
    // Renders into the same mounted card, so its effect sees the question go from open to closed.
    rerender(question({ questionStatus: questionAnswer ? 'answered' : 'cancelled', questionAnswer }));
    // The answer's draft must be empty in every case, or its text could be given back a second
    // time.
    expect([getText('s'), getText('answer-q')]).toEqual([left, '']);
    drafts.flush();
  },
);
