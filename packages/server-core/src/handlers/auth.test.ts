/*
 * Calls the login and credential channels through started handlers. One test plays a window that
 * answers the confirmation itself and then logs out; the other checks that a changed key reaches a
 * second client.
 */
import { homedir } from 'node:os';
import { join } from 'node:path';
import { RPC_CHANNELS as C } from '@velto/shared/protocol/channels';
import { ensureStoredConfig } from '@velto/shared/config/first-run';
import { addLlmConnection } from '@velto/shared/config/llm/llm-connection-store';
import { getWorkspaces } from '@velto/shared/config/workspaces';
import { getCredentialManager } from '@velto/shared/credentials/manager';
import { freshConfigFolder } from '@velto/test-kit/config-folder';
import { expect, it, vi } from 'vitest';
import { CLIENT_CONFIRM_DIALOG } from '../transport/capabilities.ts';
import { startHandlers } from './handlers-fixture.ts';

it('asks in the window that wants to log out, and then forgets every secret', async () => {
  freshConfigFolder();
  const handlers = await startHandlers();
  try {
    // The question goes back to the client that asked, so this window must declare that it can
    // show the dialog.
    const window = handlers.connect({ webContentsId: 2, clientCapabilities: [CLIENT_CONFIRM_DIALOG] });
    let pressed = 0;
    // Reads `pressed` anew at each question: 0 is Cancel and gives false, 1 is the action and
    // gives true.
    window.handleCapability(CLIENT_CONFIRM_DIALOG, () => ({ response: pressed }));
    expect(await window.invoke(C.auth.SHOW_LOGOUT_CONFIRMATION)).toBe(false);
    pressed = 1;
    expect(await window.invoke(C.auth.SHOW_DELETE_SESSION_CONFIRMATION, 'Mine')).toBe(true);

    const credentials = getCredentialManager();
    // Two secrets are stored in different ways, so the empty list after the logout shows that both
    // are gone.
    await credentials.setLlmApiKey('one', 'secret');
    await credentials.setApiKey('secret');
    await window.invoke(C.auth.LOGOUT);
    expect(await credentials.list({})).toEqual([]);
    expect(getWorkspaces()).toEqual([]);
    expect(await window.invoke(C.credentials.HEALTH_CHECK)).toEqual({ healthy: true, issues: [] });
    // The application goes on without a restart.
    expect(await window.invoke(C.workspaces.CREATE, join(homedir(), 'new'), 'New')).toMatchObject({ name: 'New' });
  } finally {
    await handlers.close();
  }
});

it('tells the other windows of a new key, though the record of its connection stays the same', async () => {
  freshConfigFolder();
  ensureStoredConfig();
  const connection = { slug: 'claude', name: 'Claude', models: ['claude-opus-5'] };
  // The record is in place before the handlers start, so the setup below brings nothing new but
  // the key.
  addLlmConnection({ ...connection, providerType: 'anthropic', authType: 'api_key' });
  const handlers = await startHandlers();
  try {
    const told = vi.fn();
    const other = handlers.connect();
    other.on(C.llmConnections.CHANGED, told);
    // An answered request proves that this client is connected before the key changes.
    await other.invoke(C.llmConnections.LIST);
    expect(await handlers.call(C.llmConnections.SETUP, { slug: 'claude', credential: 'new' })).toEqual({
      success: true,
    });
    // The push travels apart from the answer to the setup and may come after it, so it is waited
    // for.
    await vi.waitFor(() => expect(told).toHaveBeenCalled());
  } finally {
    await handlers.close();
  }
});
