/*
 * Drives usePlanApproval through real window events against a faked desktop API. Server commands,
 * mode changes, sent messages and returned drafts all go into one log, so the tests can check
 * their order across these channels. Timers are faked, and each test unmounts its hooks, since
 * listeners left on the window would answer the events of the next one.
 */
import { renderHook } from '@testing-library/react';
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import { toast } from '../../ui/toaster.tsx';
import { approvePlan, usePlanApproval } from './use-plan-approval.ts';

/**
 * A plan that is ready to go: neither waiting for its compaction nor sent already. The cases at
 * the end override these two flags.
 */
const COMPACTED = { planPath: '', draftInputSnapshot: '', awaitingCompaction: false, executionDispatched: false };
const log: string[] = [];
const sessionCommand = vi.fn();
const getPendingPlanExecution = vi.fn();
beforeEach(() => {
  vi.useFakeTimers();
  log.length = 0;
  // push returns the new length, so the fake command answers true, which is the answer the hook
  // needs before it sends a compacted plan.
  sessionCommand.mockReset().mockImplementation(async (_id, { type }) => log.push(type) > 0);
  // With nothing pending, the hook's attempt to resume at mount leaves the log empty.
  getPendingPlanExecution.mockReset().mockResolvedValue(null);
  vi.stubGlobal('desktopAPI', { sessionCommand, getPendingPlanExecution });
});
afterEach(() => void vi.useRealTimers());

const colleagues = [{ id: 'ada', name: 'Ada' }];
const mount = (permissionMode: 'safe' | 'ask' = 'ask', draft = '') =>
  renderHook(() =>
    usePlanApproval({
      sessionId: 's',
      isFocusedPanel: true,
      permissionMode,
      onPermissionModeChange: (mode) => log.push(`mode ${mode}`),
      colleagues,
      // Shortens a message to what matters here: '/compact' stays as it is, any other text becomes
      // 'plan', with additions for the word 'quick' and for colleague badges. The draft 'be quick,
      // [colleague:ada]' is logged as 'plan with draft for Ada'.
      onSubmit(text, _files, _skills, badges = []) {
        const names = badges.map(({ type, label }) => (type === 'colleague' ? ` for ${label}` : '')).join('');
        log.push(text === '/compact' ? text : `plan${text.includes('quick') ? ' with draft' : ''}${names}`);
      },
      takeDraft: () => draft,
      putBackDraft: (text) => log.push(`draft back: ${text}`),
    }),
  );
const compacted = (sessionId: string) =>
  window.dispatchEvent(new CustomEvent('velto:compaction-complete', { detail: { sessionId } }));
/**
 * Goes past the hook's delay of 100 ms, and the async form lets pending promises run as well.
 */
const settle = () => vi.advanceTimersByTimeAsync(150);

describe('an accepted plan', () => {
  it('is sent with the draft, in a mode that can carry it out', () => {
    const { unmount } = mount('safe', 'be quick, [colleague:ada]');
    approvePlan(false, { sessionId: 'other', source: 'plan-card' });
    expect(log).toEqual([]);
    approvePlan(false, { sessionId: 's', source: 'plan-card' });
    // The mode has to change before the message goes out, so the order in the log matters.
    expect(log).toEqual(['mode allow-all', 'plan with draft for Ada']);
    unmount();
  });

  it.each([false, true])(
    'is taken once by a chat that stands in two panels (compacted first: %s)',
    async (isCompacted) => {
      // Both hooks listen on the same window for the same session; the first to take the event
      // stops it from reaching the second.
      const panels = [mount(), mount()];
      approvePlan(isCompacted, { sessionId: 's', source: 'plan-card' });
      await settle();
      expect(log).toEqual(isCompacted ? ['setPendingPlanExecution', '/compact'] : ['plan']);
      for (const { unmount } of panels) unmount();
    },
  );

  it('follows the compaction of its own session once, although the user looks at another chat by then', async () => {
    const { unmount } = mount();
    approvePlan(true, { sessionId: 's', source: 'plan-card' });
    await vi.waitFor(() => expect(log).toEqual(['setPendingPlanExecution', '/compact']));
    // The wait for the compaction must outlive the composer, so the hook is gone before the event
    // arrives.
    unmount();
    getPendingPlanExecution.mockResolvedValue(COMPACTED);
    compacted('other');
    compacted('s');
    compacted('s');
    await settle();
    // The first two entries were checked above. Of the two events for this session just one
    // counts, as the listener removes itself when it fires.
    expect(log.slice(2)).toEqual(['markPendingPlanExecutionDispatched', 'plan', 'clearPendingPlanExecution']);
  });

  it('is not sent when the server has dropped it or given it to another window', async () => {
    const { unmount } = mount();
    approvePlan(true, { sessionId: 's', source: 'plan-card' });
    await vi.waitFor(() => expect(log).toContain('/compact'));
    getPendingPlanExecution.mockResolvedValue(COMPACTED);
    // The plan looks ready, but the claim on it is turned down, and that alone has to keep it from
    // being sent.
    sessionCommand.mockResolvedValue(false);
    compacted('s');
    await settle();
    expect(log).not.toContain('plan');
    unmount();
  });

  it('gives the draft back when it could not be kept, and says so', async () => {
    vi.spyOn(console, 'error').mockReturnValue();
    const told = vi.spyOn(toast, 'error').mockReturnValue('');
    const { unmount } = mount('ask', 'be quick');
    // Set after mounting, so the failure meets the command that stores the plan. The draft has
    // been taken from the composer by then and would be lost if it were not put back.
    sessionCommand.mockRejectedValue(new Error('disk full'));
    approvePlan(true, { source: 'plan-card' });
    await vi.waitFor(() => expect(log).toEqual(['draft back: be quick']));
    await vi.waitFor(() => expect(told).toHaveBeenCalledOnce());
    unmount();
  });

  it.each([
    ['is sent after a reload of the window', COMPACTED, true],
    ['waits for a compaction that still runs', { awaitingCompaction: true, executionDispatched: false }, false],
    ['is not sent twice', { awaitingCompaction: false, executionDispatched: true }, false],
  ])('%s', async (_name, state, isSent) => {
    // Has to be in place before mounting, because the hook asks for a pending plan as soon as its
    // effect runs.
    getPendingPlanExecution.mockResolvedValue({ ...COMPACTED, ...state });
    const { unmount } = mount();
    await settle();
    expect(log.includes('plan')).toBe(isSent);
    unmount();
  });
});
