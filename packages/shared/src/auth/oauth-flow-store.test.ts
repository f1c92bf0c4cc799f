/*
 * Runs the store of pending sign-ins on fake timers, so that the expiry of a flow and the periodic
 * sweep happen at chosen moments.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { createPendingFlow, OAuthFlowStore } from './oauth-flow-store.ts';

beforeEach(() => vi.useFakeTimers());
afterEach(() => vi.useRealTimers());

test('finds a flow for five minutes and sweeps out what nobody finished', () => {
  const store = new OAuthFlowStore<{ state: string; createdAt: number; expiresAt: number }>();
  store.store(createPendingFlow({ state: 'a' }));
  store.store(createPendingFlow({ state: 'b' }));
  vi.setSystemTime(Date.now() + 5 * 60_000);
  expect(store.getByState('a')).not.toBeNull();
  // Moving the clock fires no timer, so both expired flows still count: the lookup drops `a`, and
  // `b` waits for the sweep.
  vi.setSystemTime(Date.now() + 1);
  expect(store.size).toBe(2);
  expect(store.getByState('a')).toBeNull();
  expect(store.size).toBe(1);
  vi.advanceTimersByTime(60_000);
  expect(store.size).toBe(0);
  store.store(createPendingFlow({ state: 'c' }));
  store.dispose();
  expect(store.size).toBe(0);
  expect(vi.getTimerCount()).toBe(0);
});
