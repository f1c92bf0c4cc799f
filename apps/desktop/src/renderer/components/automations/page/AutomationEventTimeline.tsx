/*
 * Lists the past runs of automations, each with its state, age and summary, and with links to the
 * session or flow run it led to. The list holds the id of the expanded entry and hands each row
 * its flag and toggle, so the rows have no state of their own. Entries with webhook details can be
 * unfolded to show the call and, if it failed, replayed through a callback of the parent. Errors
 * are translated when they are drawn.
 */
import type { Said } from '@velto/core/said';
import { i18n } from '@velto/shared/i18n/instance';
import { translateEngineText } from '@velto/shared/i18n/engine-text';
import { cn, CopyButton } from '@velto/ui';
import { ChevronDown, ShieldAlert } from 'lucide-react';
import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import { useFlowTitle } from '../../../atoms/entities/flows.ts';
import type { ExecutionEntry, WebhookDetails } from '../../../lib/automations/types.ts';
import { formatShortAge } from '../../../lib/dates.ts';
import { formatDuration } from '../../../lib/figures.ts';
import { navigate, routes } from '../../../lib/navigate.ts';
import { RunIcon } from '../../entities/flows/run-status.tsx';
import { Info_Table } from '../../info/Info_Table.tsx';
import { toCopyText } from '../model/outcomes.ts';

/** An entry that names no run, or one of before, says only whether it went well. */
const RUN_STATES = { success: 'completed', error: 'failed' } as const;

/**
 * A refusal has its own icon and returns first, which is why RUN_STATES needs no entry for
 * blocked. For the rest, a state named by the entry wins over the one derived from its status.
 */
function StateIcon({ status, state }: ExecutionEntry) {
  if (status === 'blocked') return <ShieldAlert className="text-info-ink size-3.5 shrink-0" />;
  return <RunIcon status={state ?? RUN_STATES[status]} />;
}

/**
 * Shows the details of one call; lines for attempts, error and response appear when there is
 * something to tell. Copying builds its text on the click, from the same details.
 */
function WebhookCall({ details, said }: { details: WebhookDetails; said?: Said }) {
  const { t } = useTranslation();
  const { method, url, statusCode, durationMs, attempts = 1, error, responseBody } = details;
  // Anything outside 200 to 299 is drawn as a failure, redirects included. A status code of 0 also
  // lands there, and its row then reads that there was no response.
  const tone = statusCode >= 200 && statusCode < 300 ? 'text-success-ink' : 'text-destructive-ink';
  return (
    <div className="bg-fill-1 relative text-sm">
      <CopyButton text={() => toCopyText(details)} className="absolute top-1.5 right-2" />
      <Info_Table>
        <Info_Table.Row label={t('automations.webhookMethod')}>
          <code>{method}</code>
        </Info_Table.Row>
        <Info_Table.Row label={t('automations.webhookUrl')}>
          <code className="break-all">{url}</code>
        </Info_Table.Row>
        <Info_Table.Row label={t('flows.labelStatus')}>
          <span className={tone}>{statusCode || t('automations.noResponse')}</span>
        </Info_Table.Row>
        <Info_Table.Row label={t('automations.webhookDuration')} value={formatDuration(durationMs)} />
        {attempts > 1 && <Info_Table.Row label={t('automations.webhookAttempts')} value={attempts} />}
        {error && (
          <Info_Table.Row label={t('common.error')}>
            <span className="text-destructive-ink">{translateEngineText(error, said)}</span>
          </Info_Table.Row>
        )}
        {responseBody && (
          <Info_Table.Row label={t('automations.webhookResponse')}>
            <pre className="max-h-24 overflow-y-auto font-mono whitespace-break-spaces">{responseBody}</pre>
          </Info_Table.Row>
        )}
      </Info_Table>
    </div>
  );
}

function RowLink({ label, onClick }: { label: string; onClick: () => void }) {
  return (
    <button type="button" className="text-accent-ink shrink-0 text-sm hover:underline" onClick={onClick}>
      {label}
    </button>
  );
}

/**
 * Separate from Row because the title comes from a hook, while just some entries have a flow.
 */
function FlowSummary({ slug }: { slug: string }) {
  const { t } = useTranslation();
  return t('automations.flowAutomationName', { flow: useFlowTitle(slug) });
}

export interface AutomationEventTimelineProps {
  entries: ExecutionEntry[];
  /** Sends all webhooks of the automation, whichever has failed. */
  onReplay?: (retryId?: string) => void;
  /**
   * Changes the label alone: as a replay sends all webhooks, the button says so when there are
   * several.
   */
  hasSeveralWebhooks?: boolean;
}

/**
 * The entry replaces the list's entries; the replay props are passed on unchanged.
 */
interface RowProps extends Omit<AutomationEventTimelineProps, 'entries'> {
  entry: ExecutionEntry;
  isExpanded: boolean;
  onToggle: () => void;
}

/**
 * Draws one entry. What stands in the middle is a button if there are webhook details to unfold,
 * and plain text otherwise.
 */
function Row({ entry, isExpanded, onToggle, onReplay, hasSeveralWebhooks }: RowProps) {
  const { t } = useTranslation();
  const { status, timestamp, sessionId, flow, webhookDetails } = entry;
  // A flow's title is looked up for display, so it takes the place of the summary on the entry.
  const actionSummary = flow ? <FlowSummary slug={flow.slug} /> : entry.actionSummary;
  const error = entry.error && translateEngineText(entry.error, entry.said);
  // An entry without a state counts as failed here, which matters just for the color of its error.
  // One with another state, such as completed, shows its message muted.
  const hasFailed = (entry.state ?? 'failed') === 'failed';
  // Without a summary the error moves up into this line, and without either a dash keeps the row
  // from looking empty.
  const summary = <span className="min-w-0 flex-1 truncate">{actionSummary ?? error ?? '—'}</span>;
  // The error gets a line of its own only if the summary hasn't already taken it and there are no
  // webhook details, as the unfolded call shows the error itself. The retry link needs a failed
  // webhook and a parent that passed onReplay.
  return (
    <li>
      <div className="flex items-center gap-3 px-4 py-2.5">
        <StateIcon {...entry} />
        <time
          className="text-muted tabular w-12 shrink-0 text-sm"
          title={new Date(timestamp).toLocaleString(i18n.language)}
        >
          {formatShortAge(timestamp)}
        </time>
        {webhookDetails ? (
          <button
            type="button"
            aria-expanded={isExpanded}
            className="flex min-w-0 flex-1 items-center gap-2 text-left"
            onClick={onToggle}
          >
            {summary}
            <ChevronDown className={cn('text-faint size-3.5 shrink-0', isExpanded && 'rotate-180')} />
          </button>
        ) : (
          summary
        )}
        {sessionId && (
          <RowLink label={t('automations.openSession')} onClick={() => navigate(routes.view.allSessions(sessionId))} />
        )}
        {flow?.runId && (
          <RowLink
            label={t('flows.run.chipOpen')}
            onClick={() => navigate(routes.view.flowRun(flow.slug, flow.runId!))}
          />
        )}
        {webhookDetails && status === 'error' && onReplay && (
          <RowLink
            label={t(hasSeveralWebhooks ? 'automations.retryAll' : 'common.retry')}
            onClick={() => onReplay(entry.retryId)}
          />
        )}
      </div>
      {error && actionSummary && !webhookDetails && (
        <p className={cn('px-4 pb-2.5 text-sm wrap-anywhere', hasFailed ? 'text-destructive-ink' : 'text-muted')}>
          {error}
        </p>
      )}
      {webhookDetails && isExpanded && <WebhookCall said={entry.said} details={webhookDetails} />}
    </li>
  );
}

/**
 * Everything but the entries goes to each row as it is, so both replay props reach the buttons
 * without being named here.
 */
export function AutomationEventTimeline({ entries, ...replay }: AutomationEventTimelineProps) {
  const { t } = useTranslation();
  // One id for the whole list means that opening a row closes the one before. The ids must be
  // unique, or two rows would unfold together.
  const [expandedId, setExpandedId] = useState<string>();
  if (entries.length === 0) return <p className="text-muted p-5 text-center">{t('automations.noActivityYet')}</p>;
  // Toggling the open row sets the id to undefined, which matches no entry and so closes it.
  return (
    <ul className="divide-line divide-y">
      {entries.map((entry) => (
        <Row
          key={entry.id}
          entry={entry}
          isExpanded={entry.id === expandedId}
          onToggle={() => setExpandedId(entry.id === expandedId ? undefined : entry.id)}
          {...replay}
        />
      ))}
    </ul>
  );
}
