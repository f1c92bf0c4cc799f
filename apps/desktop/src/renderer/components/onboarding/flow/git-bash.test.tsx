/*
 * Walks through the Windows step of the onboarding in the rendered screen, from a missing shell
 * over a refused path to an accepted one.
 */
import { cleanup, fireEvent, render, screen } from '@testing-library/react';
import { setupI18n } from '@velto/shared/i18n/setup';
import { initReactI18next } from 'react-i18next';
import { afterEach, beforeAll, expect, it, vi } from 'vitest';
import { OnboardingScreen } from '../OnboardingScreen.tsx';

beforeAll(() => void setupI18n([initReactI18next]));
afterEach(() => {
  cleanup();
  vi.unstubAllGlobals();
});

/**
 * Waits for the button, because each step appears only after an asynchronous answer.
 */
const press = async (name: string) => fireEvent.click(await screen.findByRole('button', { name }));

it('goes on without Git Bash only once a path to it is accepted', async () => {
  vi.stubGlobal('desktopAPI', {
    checkGitBash: async () => ({ found: false, path: null, platform: 'win32' }),
    browseGitBash: async () => 'C:\\git.exe',
    // Only this exact path is accepted, so the blanks typed around it below must be trimmed before
    // the call.
    setGitBashPath: async (path: string) => ({ success: path === 'C:\\bash.exe', error: 'That is no shell' }),
    isCursorInstalled: async () => ({ installed: false }),
  });
  render(<OnboardingScreen isConnected={false} onComplete={() => {}} />);
  await press('Get started');
  // A second check that finds nothing must leave the user on the same step.
  await press('Check again');
  await press('Browse');
  await press('Use this path');
  await screen.findByText('That is no shell');
  fireEvent.change(screen.getByRole('textbox'), { target: { value: ' C:\\bash.exe ' } });
  // Editing the path takes the old refusal away before the new one is tried.
  expect(screen.queryByRole('alert')).toBeNull();
  await press('Use this path');
  await screen.findByRole('button', { name: /^API key/ });
});
