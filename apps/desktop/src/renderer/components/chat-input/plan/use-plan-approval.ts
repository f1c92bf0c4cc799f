import type { PermissionMode } from '@velto/shared/permissions/mode-types';
import { useEffect } from 'react';
import { desktopApi } from '../../../lib/desktop-api.ts';
import { reportError } from '../../../lib/error-reporter.ts';
import { shouldHandleScopedInputEvent } from '../../../lib/focus/focus-input.ts';
import { useLatest } from '../../../lib/use-latest.ts';
import { buildPlanApprovalMessage, readPlanApproval } from '../../../lib/sessions/plan-approval.ts';
import { showFailure } from '../../ui/show-failure.ts';
import type { FreeFormInputProps } from '../composer/composer-props.ts';
import { findOwnBadges } from '../composer/mention-tokens.ts';

export interface PlanApprovalEventDetail {
  sessionId?: string;
  planPath?: string;
  /** False leaves the composer's text where it is. */
  includeDraftInput?: boolean;
  source: string;
}

const APPROVE = 'velto:approve-plan';
const APPROVE_WITH_COMPACT = 'velto:approve-plan-with-compact';
const COMPACTION_COMPLETE = 'velto:compaction-complete';
/** The server needs a moment to note the end, and the window that accepted the plan goes first. */
const SERVER_DELAY_MS = 100;

/** Asks the composer of a session to accept its plan. */
export function approvePlan(compactFirst: boolean, detail: PlanApprovalEventDetail): void {
  window.dispatchEvent(new CustomEvent(compactFirst ? APPROVE_WITH_COMPACT : APPROVE, { detail }));
}

const EXPECTED_ON_RECONNECT = ['Connection closed', 'Client disconnected', 'transport', 'socket'];
const isExpectedReconnectError = (error: unknown): boolean =>
  EXPECTED_ON_RECONNECT.some((part) => String((error as Error)?.message ?? error).includes(part));

interface PlanApprovalOptions extends Pick<FreeFormInputProps, 'onSubmit' | 'colleagues' | 'skills' | 'workspaceId'> {
  sessionId: string;
  isFocusedPanel: boolean;
  permissionMode: PermissionMode;
  onPermissionModeChange: (mode: PermissionMode) => void;
  /** Empties the composer and gives what it held. */
  takeDraft: () => string;
  putBackDraft: (text: string) => void;
}

interface SessionDetail {
  sessionId?: string;
}

function listen<Detail>(name: string, handle: (detail: Detail, event: Event) => void): () => void {
  const listener = (event: Event) => handle((event as CustomEvent<Detail>).detail, event);
  window.addEventListener(name, listener);
  return () => window.removeEventListener(name, listener);
}

/**
 * Sends the accepted plan that waits at the server, if its compaction went through. The server lets one caller go
 * ahead. It forgets a plan whose compaction came to nothing, and puts what was written to it back into the draft.
 */
async function sendCompacted(sessionId: string, submit: (planPath: string, draft: string) => void): Promise<void> {
  const pending = await desktopApi().getPendingPlanExecution(sessionId);
  if (!pending || pending.awaitingCompaction || pending.executionDispatched) return;
  const isOurs = await desktopApi().sessionCommand(sessionId, { type: 'markPendingPlanExecutionDispatched' });
  if (isOurs !== true) return;
  submit(pending.planPath, pending.draftInputSnapshot);
  await desktopApi().sessionCommand(sessionId, { type: 'clearPendingPlanExecution' });
}

/** By session: ends the wait of an approval for its compaction. */
const waiting = new Map<string, () => void>();

/** Sends an accepted plan on its way; after a compaction even when the window was loaded anew in between. */
export function usePlanApproval(options: PlanApprovalOptions): void {
  const latest = useLatest(options);
  const { sessionId } = options;
  useEffect(() => {
    const submit = (planPath: string | undefined, draftInput: string) => {
      const message = buildPlanApprovalMessage({ planPath, draftInput });
      const badges = [...(readPlanApproval(message)?.badges ?? []), ...findOwnBadges(message, latest())];
      latest().onSubmit(message, undefined, undefined, badges);
    };

    const prepare = ({ includeDraftInput }: PlanApprovalEventDetail): string => {
      const { permissionMode, onPermissionModeChange, takeDraft } = latest();
      const draft = includeDraftInput === false ? '' : takeDraft();
      // A plan is there to be carried out, which a mode that only reads would not allow.
      if (permissionMode === 'safe') onPermissionModeChange('allow-all');
      return draft;
    };

    const approveWithCompact = async (detail: PlanApprovalEventDetail) => {
      const draft = prepare(detail);
      const planPath = detail.planPath ?? '';
      try {
        await desktopApi().sessionCommand(sessionId, {
          type: 'setPendingPlanExecution',
          planPath,
          draftInputSnapshot: draft,
        });
      } catch (error) {
        latest().putBackDraft(draft);
        throw error;
      }
      latest().onSubmit('/compact');
      // Outlives the composer: the user may look at another chat until the compaction is over.
      waiting.get(sessionId)?.();
      const stop = listen<SessionDetail>(COMPACTION_COMPLETE, (done) => {
        if (done.sessionId !== sessionId) return;
        stop();
        waiting.delete(sessionId);
        sendCompacted(sessionId, submit).catch(reportError);
      });
      waiting.set(sessionId, stop);
    };

    /** For a plan whose window was loaded anew, and so lost the listener above. */
    const tryToResume = () =>
      void sendCompacted(sessionId, submit).catch((error) => {
        if (!isExpectedReconnectError(error)) console.error('Failed to resume pending plan execution:', error);
      });

    const take = (detail: SessionDetail, event: Event): boolean => {
      const isOwn = shouldHandleScopedInputEvent(detail, latest());
      // The plan's chat may stand in two panels, and would carry the plan out twice.
      if (isOwn) event.stopImmediatePropagation();
      return isOwn;
    };
    let timer: ReturnType<typeof setTimeout>;
    const stops = [
      listen<PlanApprovalEventDetail>(APPROVE, (detail, event) => {
        if (take(detail, event)) submit(detail.planPath, prepare(detail));
      }),
      listen<PlanApprovalEventDetail>(APPROVE_WITH_COMPACT, (detail, event) => {
        if (take(detail, event)) approveWithCompact(detail).catch(showFailure);
      }),
      listen<SessionDetail>(COMPACTION_COMPLETE, (detail) => {
        if (detail.sessionId !== sessionId) return;
        clearTimeout(timer);
        timer = setTimeout(tryToResume, SERVER_DELAY_MS);
      }),
    ];
    tryToResume();
    return () => {
      clearTimeout(timer);
      for (const stop of stops) stop();
    };
  }, [sessionId, latest]);
}
