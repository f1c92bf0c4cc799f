/*
 * Tests of the folder dialog against a stubbed desktop bridge, with promises held open by hand to
 * fix the order in which answers arrive. They cover late answers, typing before the first folder
 * is there, and the check for paths of another platform.
 */
import { act, cleanup, fireEvent, render, screen } from '@testing-library/react';
import { afterEach, expect, it, vi } from 'vitest';
import { ServerDirectoryBrowser } from './ServerDirectoryBrowser.tsx';
import { isWrongPlatformPath } from './use-server-listing.ts';

afterEach(cleanup);

/**
 * Each listing has the same two crumbs, so both folders can be clicked from wherever the dialog
 * stands.
 */
const listing = (path: string) => ({
  currentPath: path,
  breadcrumbs: ['/slow', '/quick'].map((crumb) => ({ name: crumb, path: crumb })),
  entries: [],
});

it('falls back to the root, and shows the folder last asked for, not the last to answer', async () => {
  // Left pending until /quick is on screen, so that the answer for /slow comes last although it
  // was asked for first.
  const slow = Promise.withResolvers<unknown>();
  vi.stubGlobal('desktopAPI', {
    getServerHomeDir: () => Promise.reject(new Error('unknown channel')),
    async listServerDirectory(path: string) {
      if (path === '~') throw new Error('no home');
      return path === '/slow' ? slow.promise : listing(path);
    },
  });
  render(<ServerDirectoryBrowser open mode="browse" onSelect={vi.fn()} onCancel={vi.fn()} />);
  await screen.findByDisplayValue('/');
  fireEvent.click(screen.getByText('/slow'));
  fireEvent.click(screen.getByText('/quick'));
  const field = await screen.findByDisplayValue<HTMLInputElement>('/quick');
  await act(async () => slow.resolve(listing('/slow')));
  expect(field.value).toBe('/quick');
});

it('chooses the path that was typed, also before the first folder was there', async () => {
  const home = Promise.withResolvers<string>();
  vi.stubGlobal('desktopAPI', {
    getServerHomeDir: () => home.promise,
    listServerDirectory: async (path: string) => listing(path),
  });
  const onSelect = vi.fn();
  render(<ServerDirectoryBrowser open mode="browse" onSelect={onSelect} onCancel={vi.fn()} />);
  const field = screen.getByRole<HTMLInputElement>('textbox');
  fireEvent.change(field, { target: { value: '/work' } });
  // The home folder arrives after the typing and must not overwrite it.
  await act(async () => home.resolve('/home/ada'));
  expect(field.value).toBe('/work');
  fireEvent.click(screen.getByRole('button', { name: /select$/i }));
  await vi.waitFor(() => expect(onSelect).toHaveBeenCalledWith('/work'));
});

// "C:" alone, with no separator after the letter, does not count as a Windows path. With no server
// path known, nothing is refused.
it.each([
  ['C:\\work', '/home/ada', true],
  ['\\\\share', '/home/ada', true],
  ['C:', '/home/ada', false],
  ['/work', 'C:\\Users', true],
  ['/work', undefined, false],
])('%s on a server with %s is of another platform: %s', (path, serverPath, isWrong) => {
  expect(isWrongPlatformPath(path, serverPath)).toBe(isWrong);
});
