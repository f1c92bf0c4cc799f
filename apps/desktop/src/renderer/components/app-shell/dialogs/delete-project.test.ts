/*
 * Checks that one failed move stops the deletion of the project but not the other moves: chat 'a'
 * is refused first, and 'b' must still have been sent to the new project.
 */
import { expect, it, vi } from 'vitest';
import { deleteProject } from './delete-project.ts';

it('keeps the project when one of its chats could not be moved', async () => {
  const api = {
    sessionCommand: vi.fn(async (id: string) => id === 'a' && Promise.reject(new Error('Read-only'))),
    deleteProject: vi.fn(),
  };
  vi.stubGlobal('desktopAPI', api);
  await expect(deleteProject('w', 'old', ['a', 'b'], { mode: 'move', destinationProjectId: 'new' })).rejects.toThrow(
    'Read-only',
  );
  expect(api.sessionCommand).toHaveBeenCalledWith('b', { type: 'setProjectId', projectId: 'new' });
  expect(api.deleteProject).not.toHaveBeenCalled();
});
