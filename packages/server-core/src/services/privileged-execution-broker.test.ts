/*
 * Plays one request through to its outcome for each case and compares both the answer and the
 * audit log. Each test gets its own broker and log file.
 */
import { mkdtempSync, readFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { hashCommand, PrivilegedExecutionBroker } from './privileged-execution-broker.ts';

const INSTALL = 'brew install --cask firefox';
const warn = vi.fn();
let log: string;
let broker: PrivilegedExecutionBroker;

beforeEach(() => {
  // Only the date is faked; real timers must go on for `vi.waitFor`.
  vi.useFakeTimers({ toFake: ['Date'] });
  // The folder `logs` does not exist yet, so the broker has to create it.
  log = join(mkdtempSync(join(tmpdir(), 'velto-audit-')), 'logs', 'audit.jsonl');
  broker = new PrivilegedExecutionBroker({ warn }, log);
});
afterEach(() => vi.useRealTimers());

/** What happened, in the order of the log. */
const events = () =>
  readFileSync(log, 'utf8')
    .trimEnd()
    .split('\n')
    .map((line) => JSON.parse(line).event.replace('privileged_request_', ''));

// The limit itself still counts: 120 seconds pass, 121 do not.
it.each([
  ['within its time', INSTALL, 120, INSTALL, true, 'approved'],
  ['too late', INSTALL, 121, INSTALL, false, 'expired'],
  ['for another command', INSTALL, 0, 'brew install --cask chrome', false, 'hash_mismatch'],
  ['against the policy', `${INSTALL} && reboot`, 0, undefined, false, 'blocked_by_policy'],
])('an approval %s', async (_when, command, seconds, approved, ok, event) => {
  broker.createRequest({ requestId: 'r', sessionId: 's', command });
  vi.setSystemTime(Date.now() + seconds * 1000);
  const expectedCommandHash = approved && hashCommand(approved);
  expect(broker.resolveApproval('r', true, { expectedCommandHash }).ok).toBe(ok);
  // Whatever the outcome, it counts once.
  expect(broker.resolveApproval('r', true).ok).toBe(false);
  // The log is written in the background. Exactly two events also show that the second answer left
  // no line.
  await vi.waitFor(() => expect(events()).toEqual(['created', event]));
});
