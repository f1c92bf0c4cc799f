/*
 * Checks which screen decideAppState picks from the sign-ins, the server's answer about the set-up
 * and the state of the connection.
 */
import { expect, it, vi } from 'vitest';
import { decideAppState } from './app-state.ts';

const answering = (isFullyConfigured: boolean) => async () => ({ setupNeeds: { isFullyConfigured } });
/**
 * A function, so that the rejection arises only when the code under test calls it and catches it.
 */
const failing = () => Promise.reject(new Error('Connection lost'));

it.each([
  ['nothing is set up', [], answering(false), 'onboarding'],
  ['the set-up was put off', [], answering(true), 'ready'],
  ['every sign-in is gone', [false, false], answering(false), 'reauth'],
  ['one sign-in of two is gone', [false, true], answering(false), 'ready'],
  ['the server answers nothing', [], failing, 'ready'],
  ["only the window's own host answers", [], answering(false), 'ready', 'reconnecting'],
])('a start when %s', async (_name, signedIn: boolean[], getAuthState, expected, status = 'connected') => {
  // A row that names no status runs as "connected".
  vi.stubGlobal('desktopAPI', { getAuthState, getTransportConnectionState: async () => ({ status }) });
  expect(await decideAppState(signedIn.map((isAuthenticated) => ({ isAuthenticated })))).toBe(expected);
});
