/*
 * Draws one step of a run as a list item: its state and figures, then its failure, refusals, an
 * open permission request and its text. The text is read from the step's session while the step is
 * live, and from the output prop otherwise. The parts that read a session are components of their
 * own, so their hooks run only for steps that have one.
 */
import { translateEngineText } from '@velto/shared/i18n/engine-text';
import type { FlowStepSnapshotDto } from '@velto/shared/protocol/flows';
import { IconButton } from '@velto/ui';
import { MessagesSquare } from 'lucide-react';
import { useTranslation } from 'react-i18next';
import { usePendingPermission } from '../../../context/AppShellContext.tsx';
import { StructuredInput, useStructuredInput } from '../../chat-input/index.ts';
import { AgentText } from '../../chat/AgentText.tsx';
import { formatFigures } from '../../entities/flows/run-figures.ts';
import { RunIcon } from '../../entities/flows/run-status.tsx';
import { nameRequestedTool } from '../../../lib/text/tool-name.ts';
import { useStepSession } from './use-step-session.ts';

/**
 * Blank text renders nothing, so the body of a step without other content stays empty and is
 * hidden by its empty:hidden class.
 */
export const RunText = ({ text, sessionId }: { text?: string; sessionId?: string }) =>
  text?.trim() ? <AgentText text={text} sessionId={sessionId} /> : null;

/**
 * Mounted only for a live step, which keeps the sessions of the others from being loaded for their
 * text.
 */
function FlowStepLiveOutput({ sessionId }: { sessionId: string }) {
  const { session } = useStepSession(sessionId);
  // Only the last message of the assistant is shown, so a new one replaces the one before. Until
  // the session is loaded there is none, and nothing is drawn.
  const answer = session?.messages.findLast(({ role }) => role === 'assistant');
  return <RunText text={answer?.content} sessionId={sessionId} />;
}

/** No chat shows this request, so it would wait for ever. */
function FlowStepPermission({ sessionId, stepTitle }: { sessionId: string; stepTitle: string }) {
  // Several steps can run at once, so the label names both the step and the tool that is asked
  // for. Once there is no pending request, the card goes away.
  const { t } = useTranslation();
  const request = usePendingPermission(sessionId);
  return (
    request && (
      <AskedPermission
        sessionId={sessionId}
        label={t('flows.run.permissionAsked', { step: stepTitle, tool: nameRequestedTool(request) })}
      />
    )
  );
}

/** The chat's own card, which shows all that a call would send or write. */
function AskedPermission({ sessionId, label }: { sessionId: string; label: string }) {
  // requestKey serves as the React key below, so a second request gets a fresh card and takes over
  // nothing entered for the first.
  const { state, respond, requestKey } = useStructuredInput(sessionId);
  // The card does not take the focus, since a request can come up while the user is typing
  // elsewhere.
  return (
    <div
      role="alert"
      aria-label={label}
      className="bg-input ring-info/45 flex max-h-96 flex-col overflow-hidden rounded-xl ring-1"
    >
      {state && <StructuredInput key={requestKey} state={state} takesFocus={false} onResponse={respond} />}
    </div>
  );
}

interface RunStepProps {
  step: FlowStepSnapshotDto;
  /**
   * Undefined means that no output is at hand, which keeps a done step on its streamed text. An
   * empty string counts as an answer and ends the streaming.
   */
  output?: string;
  onOpenTranscript: () => void;
}

export function RunStep({ step, output, onOpenTranscript }: RunStepProps) {
  const { t } = useTranslation();
  // A step that has not started may have no sessionId. It then has no transcript button, no
  // permission card and no live text.
  const { title, state, attempt, sessionId, failure, said, refusals = [] } = step;
  // The streamed text stays until the stored one has come, so that nothing flickers.
  const isLive = state === 'running' || (state === 'done' && output === undefined);
  // The number of attempts shows from the second one on, and the figures only once the step has
  // settled. formatFigures reads tokensUsed, while a step calls it tokens, hence the renaming.
  return (
    <li aria-label={title} className="flex flex-col gap-1 px-4 py-2">
      <div className="flex min-h-7 items-center gap-2.5">
        <RunIcon status={state} />
        <span className="min-w-0 flex-1 truncate font-medium">{title}</span>
        {attempt > 1 && <span className="text-muted text-sm">{t('automations.attempts', { attempts: attempt })}</span>}
        {step.settledAt && (
          <span className="text-faint tabular text-sm">{formatFigures({ ...step, tokensUsed: step.tokens })}</span>
        )}
        {sessionId && (
          <IconButton icon={<MessagesSquare />} label={t('flows.run.transcript')} onClick={onOpenTranscript} />
        )}
      </div>
      <div className="flex flex-col gap-2 pb-1 pl-6 wrap-anywhere empty:hidden">
        {/* A stored run also says why a step was skipped, or tried again before it was done. */}
        {state === 'failed' && failure && <p className="text-destructive-ink">{translateEngineText(failure, said)}</p>}
        {refusals.map(({ flow, reason }, index) => (
          <p key={index} className="text-info-ink">
            <code>{flow}</code>: {translateEngineText(reason)}
          </p>
        ))}
        {sessionId && <FlowStepPermission sessionId={sessionId} stepTitle={title} />}
        {sessionId && isLive ? (
          <FlowStepLiveOutput sessionId={sessionId} />
        ) : (
          <RunText text={output} sessionId={sessionId} />
        )}
      </div>
    </li>
  );
}
