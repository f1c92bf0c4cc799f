/*
 * Checks the reason that transferSession gives for each transfer that it refuses. The host is a
 * stub whose exports all yield null, so no case gets as far as a successful transfer.
 */
import { expect, it } from 'vitest';
import { transferSession, type TransferHost } from './session-transfer.ts';

const remoteServer = { url: 'ws://127.0.0.1:1', token: 'token', remoteWorkspaceId: 'theirs' };
const host: TransferHost = {
  sessionManager: {
    // Only "busy" is listed, and as working; "chat" is unknown here and fails at its export
    // instead.
    getSessions: () => [{ id: 'busy', isProcessing: true } as never],
    exportSession: async () => null,
    exportRemoteSessionTransfer: async () => null,
  },
  // Any id but these two gives undefined, which is how "gone" becomes a missing workspace.
  findWorkspace: (id) => ({ here: { id }, there: { id, remoteServer } })[id],
  sourceWorkspaceId: 'here',
  onProgress() {},
  log: { info() {}, warn() {} },
};

it.each([
  ['chat', 'here', {}, 'Workspace here has no remote server'],
  ['chat', 'there', { sourceWorkspaceId: null }, 'Unable to resolve source workspace for transfer'],
  ['chat', 'there', { sourceWorkspaceId: 'gone' }, 'Source workspace gone not found'],
  ['chat', 'there', {}, 'Failed to export session chat: it cannot be read, or its files take more'],
  ['busy', 'there', {}, 'it is still working'],
])('says why %s is not sent to %s', async (sessionId, target, changes, reason) => {
  // `changes` replaces single fields of the host, and a part of the message is enough to match.
  await expect(transferSession({ ...host, ...changes }, sessionId, target)).rejects.toThrow(reason);
});
