/*
 * Renders the viewer for names that don't reveal the kind of file and checks that the content
 * decides: readable text is shown, while content with a NUL character is reported as not being
 * text.
 */
import { cleanup, render, screen } from '@testing-library/react';
import { setupI18n } from '@velto/shared/i18n/setup';
import { initReactI18next } from 'react-i18next';
import { afterEach, beforeAll, expect, test, vi } from 'vitest';
import { FileViewer } from './FileViewer.tsx';

beforeAll(() => void setupI18n([initReactI18next]));
afterEach(() => {
  cleanup();
  vi.unstubAllGlobals();
});

test.each([
  ['/p/LICENSE', 'Do as you like.', 'Do as you like.'],
  ['/p/main.php', 'echo 1;', 'echo 1;'],
  ['/p/film.mkv', 'E\0echo', 'This file is not text.'],
])('%s, whose name tells nothing, is judged by what it holds', async (path, content, shown) => {
  // Encoding turns "\0" into a real zero byte.
  vi.stubGlobal('desktopAPI', { readFileBinary: async () => new TextEncoder().encode(content) });
  render(<FileViewer path={path} />);
  expect(await screen.findByText(shown)).toBeTruthy();
});
