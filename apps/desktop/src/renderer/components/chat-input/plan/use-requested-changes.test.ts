import type { Message } from '@velto/core/index';
import type { PermissionRequest } from '@velto/shared/protocol/sessions';
import { renderHook, waitFor } from '@testing-library/react';
import { expect, it, vi } from 'vitest';
import { useRequestedChanges } from './use-requested-changes.ts';

const write = (id: string, path: string, changes: Partial<Message> = {}): Message => ({
  id,
  role: 'tool',
  content: '',
  timestamp: 0,
  toolName: 'Write',
  toolStatus: 'executing',
  toolInput: { file_path: path, content: `new ${id}` },
  ...changes,
});
const ask = (command: string, type: PermissionRequest['type'] = 'file_write'): PermissionRequest => ({
  requestId: 'r',
  toolName: 'Write',
  description: '',
  command,
  type,
});

it('finds what the waiting call would change, with the text that it would replace', async () => {
  vi.stubGlobal('desktopAPI', {
    readFile: (path: string) => (path === '/b' ? Promise.resolve('old') : Promise.reject(new Error('ENOENT'))),
  });
  const messages = [
    write('done', '/b', { toolStatus: 'completed' }),
    write('a', '/a'),
    write('b', '/b'),
    write('c', './c'),
  ];
  const shown = (request: PermissionRequest) => renderHook(() => useRequestedChanges(messages, request)).result;

  const changed = shown(ask('/b'));
  expect(changed.current).toBeNull();
  await waitFor(() => expect(changed.current).toMatchObject([{ filePath: '/b', original: 'old', modified: 'new b' }]));
  const created = shown(ask('/a'));
  await waitFor(() => expect(created.current).toMatchObject([{ filePath: '/a', original: '', modified: 'new a' }]));
  const relative = shown(ask('/home/c'));
  await waitFor(() => expect(relative.current).toMatchObject([{ filePath: '/home/c', modified: 'new c' }]));
  expect(shown(ask('/elsewhere')).current).toEqual([]);
  expect(shown(ask('rm /b', 'bash')).current).toEqual([]);
});
