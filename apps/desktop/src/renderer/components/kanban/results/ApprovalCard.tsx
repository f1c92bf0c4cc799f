/*
 * Asks a person to answer one waiting gate of a task run. The gate brings its title, an optional
 * prompt and an optional plan, and the card sends back approval or rejection with whatever reason
 * was typed. The draft reason lives under a key of its own, while the parent owns the list of
 * gates. After an answer the card only calls onDecided and leaves it to the parent to read the run
 * again.
 */
import type { ApprovalDecision, TaskApprovalDto } from '@velto/shared/protocol/tasks';
import { CountedScroll, ForeignBlock, ForeignText, Markdown, Spinner } from '@velto/ui';
import { Check, ShieldQuestion, X } from 'lucide-react';
import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import { useDraftText } from '../../../hooks/use-draft-text.ts';
import { desktopApi } from '../../../lib/desktop-api.ts';
import { Button } from '../../ui/button.tsx';
import { Input } from '../../ui/input.tsx';
import { showFailure } from '../../ui/show-failure.ts';
import { toast } from '../../ui/toaster.tsx';

interface ApprovalCardProps {
  gate: TaskApprovalDto;
  /** Among the open ones. A card moves up when the one above it is answered, and may get the rest of a double click. */
  place?: number;
  workspaceId: string;
  slug: string;
  runId: string;
  onDecided: () => void;
  onOpenSession?: (sessionId: string) => void;
}

export function ApprovalCard({
  gate,
  place = 0,
  workspaceId,
  slug,
  runId,
  onDecided,
  onOpenSession,
}: ApprovalCardProps) {
  const { t } = useTranslation();
  // Run and node together form the draft's key, so two gates of one run, or the same node in a
  // later run, do not share a reason.
  const [reason, setReason] = useDraftText(`reason-${runId}-${gate.nodeId}`);
  const { title, prompt, plan } = gate;
  const [isBusy, setBusy] = useState(false);
  // A blank reason is sent as undefined, and the plan's id goes along to name the plan that was on
  // screen. If the call fails, the draft stays and onDecided is not called, so the person can
  // answer again.
  const decide = (decision: ApprovalDecision) => {
    setBusy(true);
    desktopApi()
      .approveTaskNode(workspaceId, slug, runId, gate.nodeId, decision, reason.trim() || undefined, plan?.id)
      .then((wasWaiting) => {
        // False means the gate no longer waited for an answer. The card is then out of date, so
        // the draft is cleared and the parent reloads just as after a success.
        if (!wasWaiting) toast(t('tasks.approvalTitle'), { description: t('tasks.approvalAnswered') });
        setReason('');
        onDecided();
      }, showFailure)
      .finally(() => setBusy(false));
  };
  return (
    <section
      aria-label={t('tasks.approvalTitle')}
      className="bg-info/8 ring-info/40 flex flex-col gap-2.5 rounded-lg p-3 ring-1 ring-inset"
    >
      <h3 className="flex flex-wrap items-center gap-2 font-semibold">
        <ShieldQuestion className="text-info-ink size-4" />
        {t('tasks.approvalTitle')}
        <ForeignText className="bg-fill-2 rounded-md px-2 text-sm font-medium">{title}</ForeignText>
      </h3>
      <p className="text-muted">{t(plan ? 'tasks.planBody' : 'tasks.approvalBody')}</p>
      {prompt && <ForeignBlock>{prompt}</ForeignBlock>}
      {plan && (
        <CountedScroll
          className="bg-paper ring-line max-h-80 rounded-md ring-1 ring-inset"
          contentClassName="px-3 py-2"
        >
          <Markdown isToBeApproved>{plan.text}</Markdown>
        </CountedScroll>
      )}
      <Input
        value={reason}
        aria-label={t('tasks.approvalRejectReason')}
        placeholder={t('tasks.approvalRejectReason')}
        onChange={({ target }) => setReason(target.value)}
      />
      <div key={`${plan?.id} ${place}`} className="no-hasty-clicks flex flex-wrap justify-end gap-2">
        {plan && onOpenSession && (
          <Button variant="ghost" size="sm" className="mr-auto" onClick={() => onOpenSession(plan.sessionId)}>
            {t('tasks.openSession')}
          </Button>
        )}
        <Button variant="outline" size="sm" disabled={isBusy} onClick={() => decide('rejected')}>
          <X />
          {t('tasks.approvalReject')}
        </Button>
        <Button size="sm" disabled={isBusy} onClick={() => decide('approved')}>
          {isBusy ? <Spinner /> : <Check />}
          {t('tasks.approvalApprove')}
        </Button>
      </div>
    </section>
  );
}
