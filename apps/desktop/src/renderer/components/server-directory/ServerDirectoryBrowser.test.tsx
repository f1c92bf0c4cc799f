import { act, cleanup, fireEvent, render, screen } from '@testing-library/react';
import { afterEach, expect, it, vi } from 'vitest';
import { ServerDirectoryBrowser } from './ServerDirectoryBrowser.tsx';
import { isWrongPlatformPath } from './use-server-listing.ts';

afterEach(cleanup);

const listing = (path: string) => ({
  currentPath: path,
  breadcrumbs: ['/slow', '/quick'].map((crumb) => ({ name: crumb, path: crumb })),
  entries: [],
});

it('falls back to the root, and shows the folder last asked for, not the last to answer', async () => {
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

it.each([
  ['C:\\work', '/home/ada', true],
  ['\\\\share', '/home/ada', true],
  ['C:', '/home/ada', false],
  ['/work', 'C:\\Users', true],
  ['/work', undefined, false],
])('%s on a server with %s is of another platform: %s', (path, serverPath, isWrong) => {
  expect(isWrongPlatformPath(path, serverPath)).toBe(isWrong);
});
