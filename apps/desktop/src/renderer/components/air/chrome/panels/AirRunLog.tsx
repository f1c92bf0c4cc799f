/*
 * Lists the runs of the open canvas in a sheet, either one by one or summed up by `totalRuns`. The
 * log is read from the engine, sorted here and revealed a page at a time, while the totals take in
 * every run that was read. Rows whose block can still be reached close the sheet and go to that
 * block; the others cannot be clicked.
 */
import { chatTitleFromPrompt, findBlock, isLive, type AirRunRecord } from '@velto/shared/air/spec';
import { translateEngineText } from '@velto/shared/i18n/engine-text';
import { i18n } from '@velto/shared/i18n/instance';
import { cn } from '@velto/ui';
import { History, TriangleAlert } from 'lucide-react';
import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import { useAnswer } from '../../../../hooks/use-answer.ts';
import { formatRelativeTime } from '../../../../lib/dates.ts';
import { desktopApi } from '../../../../lib/desktop-api.ts';
import { AirSheet } from '../../../ui/air-sheet.tsx';
import { Button } from '../../../ui/button.tsx';
import { FilterChip } from '../../../ui/display/filter-chip.tsx';
import { LoadingIndicator } from '../../../ui/display/loading-indicator.tsx';
import { EntityListEmptyScreen } from '../../../ui/entity/entity-list-empty.tsx';
import { Table, TableBody, TableCell, TableHead, TableHeader, TableRow } from '../../../ui/lists/table.tsx';
import { useAir, useAirActions } from '../../air-context.ts';
import { fmtCost, fmtMs } from '../../node/usage/format.ts';
import { costOf, totalRuns, type RunTotal } from './run-totals.ts';

/**
 * Rows shown at first and added by each click. With 450 runs the table holds 200, then 400, then
 * all, and the button disappears once 600 exceeds the count.
 */
const PAGE_SIZE = 200;
/**
 * In the order of the cells in `Totals`: title, runs, duration, cost.
 */
const TOTAL_KEYS = ['flows.run.trigger.session', 'flows.menuRuns', 'air.runs.duration', 'air.runs.cost'];
/**
 * In the order of the cells in `Run`. The narrow layout hides by position, 3n+1 being columns 1
 * and 4, so a column added or moved here and in `Run` calls for a new selector there.
 */
const COLUMN_KEYS = ['air.runs.time', 'air.runs.block', 'air.runs.outcome', 'air.runs.duration', 'air.runs.cost'];
/** A narrow window has no room for the time and the duration. */
const NARROW_COLUMNS = 'max-sm:[&_tr>:nth-child(3n+1)]:hidden';
/**
 * Indexed by a run's outcome without a fallback, so each possible outcome needs its entry.
 */
const OUTCOMES = {
  done: { labelKey: 'common.done', dot: 'bg-success' },
  error: { labelKey: 'common.failed', dot: 'bg-destructive' },
  cancelled: { labelKey: 'air.runs.cancelled', dot: 'bg-ghost' },
};

/** Without `onOpen` its block is no longer on the canvas. */
function Run({ run, onOpen }: { run: AirRunRecord; onOpen?: () => void }) {
  const { t } = useTranslation();
  const { labelKey, dot } = OUTCOMES[run.outcome];
  // Stays falsy when the run has no error, and the line below the title is then left out.
  const error = run.error && translateEngineText(run.error, run.said);
  const cost = costOf(run);
  // The title button has no handler of its own: its click bubbles up to the row, which makes the
  // row usable by keyboard. Without `onOpen` the button is disabled and the row has no handler.
  return (
    <TableRow className={cn('whitespace-nowrap', onOpen && 'cursor-pointer')} onClick={onOpen}>
      <TableCell className="text-muted" title={new Date(run.startedAt).toLocaleString(i18n.language)}>
        {formatRelativeTime(run.startedAt)}
      </TableCell>
      <TableCell className="w-full max-w-0 min-w-32">
        <button type="button" disabled={!onOpen} className="disabled:text-faint block max-w-full truncate">
          {chatTitleFromPrompt(run.prompt) || t('common.untitled')}
        </button>
        {error && (
          <p className="text-faint truncate text-sm" title={error}>
            {error}
          </p>
        )}
      </TableCell>
      <TableCell>
        <span className={cn('mr-2 inline-block size-2 rounded-full', dot)} />
        {t(labelKey)}
      </TableCell>
      <TableCell className="text-muted tabular">{fmtMs(run.ms)}</TableCell>
      <TableCell className="text-muted tabular">{cost > 0 ? fmtCost(cost) : '–'}</TableCell>
    </TableRow>
  );
}

/**
 * Renders a row for each total and a last one for all of them. Only rows with a `blockId` can be
 * opened.
 */
function Totals({ totals, onOpen }: { totals: RunTotal[]; onOpen: (blockId: string) => void }) {
  const { t } = useTranslation();
  // Starts at 0, so an empty list adds up to 0. Totals of 3 and 2 runs give 5.
  const sum = (field: 'runs' | 'ms' | 'cost') => totals.reduce((all, total) => all + total[field], 0);
  // The empty id marks this as the sum: it is what makes the row bold, and it must stay unique
  // because it is also the React key. Having no `blockId`, the row cannot be clicked.
  const all = { id: '', title: t('common.all'), runs: sum('runs'), ms: sum('ms'), cost: sum('cost') };
  return (
    <Table noWrapper>
      <TableHeader>
        <tr>
          {TOTAL_KEYS.map((key) => (
            <TableHead key={key}>{t(key)}</TableHead>
          ))}
        </tr>
      </TableHeader>
      <TableBody>
        {[...totals, all].map(({ id, title, runs, ms, cost, blockId }: RunTotal) => (
          <TableRow
            key={id}
            className={cn('whitespace-nowrap', blockId && 'cursor-pointer', !id && 'font-semibold')}
            onClick={blockId ? () => onOpen(blockId) : undefined}
          >
            <TableCell className="w-full max-w-0 min-w-32">
              <button type="button" disabled={!blockId} className="block max-w-full truncate">
                {title || t('common.untitled')}
              </button>
            </TableCell>
            <TableCell className="tabular">{runs}</TableCell>
            <TableCell className="text-muted tabular">{fmtMs(ms)}</TableCell>
            <TableCell className="tabular">{cost > 0 ? fmtCost(cost) : '–'}</TableCell>
          </TableRow>
        ))}
      </TableBody>
    </Table>
  );
}

/** Every run of the open canvas, the newest first, or what they add up to. A row flies to its block. */
export function AirRunLog({ onClose }: { onClose: () => void }) {
  const { t } = useTranslation();
  const { workspaceId, canvasId, canvas } = useAir();
  const { goToBlock } = useAirActions();
  const [shown, setShown] = useState(PAGE_SIZE);
  const [showsTotals, setShowsTotals] = useState(false);
  const read = () => desktopApi().readAirRunLog(workspaceId, canvasId);
  // The joined statuses are a plain string, equal between renders until a block changes its status
  // or blocks come or go. That makes it a fitting key for reading the log again, where the array
  // itself would differ each time. Until there is a value, the empty list stands in.
  const { value = [], error, isLoading } = useAnswer(read, canvas.blocks.map(({ status }) => status).join());
  // Sorts a copy and leaves the answer as it was read. The later start comes first: for starts at
  // 100 and 300, the run of 300 leads.
  const runs = value.toSorted((a, b) => b.startedAt - a.startedAt);
  // The sheet lies over the canvas, so it is closed before the view moves to the block.
  const open = (blockId: string) => {
    onClose();
    goToBlock(blockId);
  };
  // A block can be gone from the canvas or still be found but no longer live. Both give undefined,
  // which `Run` takes as not to be opened.
  const openerOf = ({ blockId }: AirRunRecord) => {
    const block = findBlock(canvas, blockId);
    return block && isLive(block) ? () => open(blockId) : undefined;
  };
  // Used only when there are no runs and nothing is loading, so a failed read is told apart from a
  // canvas that has never run.
  const empty = error ? (
    <EntityListEmptyScreen icon={<TriangleAlert />} title={t('auth.somethingWentWrong')} description={error} />
  ) : (
    <EntityListEmptyScreen icon={<History />} title={t('air.runs.empty')} />
  );
  // False without runs, so the sheet's header offers no choice between two empty views.
  const views = runs.length > 0 && (
    <div className="flex gap-1.5">
      <FilterChip active={!showsTotals} onClick={() => setShowsTotals(false)}>
        {t('flows.menuRuns')}
      </FilterChip>
      <FilterChip active={showsTotals} onClick={() => setShowsTotals(true)}>
        {t('air.runs.totals')}
      </FilterChip>
    </div>
  );
  // The loading or empty screen, the totals and the table exclude one another. The totals get all
  // runs, not just the `shown` ones, so paging does not change the sums.
  return (
    <AirSheet
      open
      title={t('air.runs.title')}
      headerActions={views}
      bodyClassName="flex flex-col overflow-auto px-2"
      onClose={onClose}
    >
      {runs.length === 0 && (isLoading ? <LoadingIndicator className="m-auto" /> : empty)}
      {showsTotals && runs.length > 0 && <Totals totals={totalRuns(runs, canvas)} onOpen={open} />}
      {!showsTotals && runs.length > 0 && (
        <Table noWrapper className={NARROW_COLUMNS}>
          <TableHeader>
            <tr>
              {COLUMN_KEYS.map((key) => (
                <TableHead key={key}>{t(key)}</TableHead>
              ))}
            </tr>
          </TableHeader>
          <TableBody>
            {runs.slice(0, shown).map((run) => (
              <Run key={`${run.blockId}:${run.startedAt}`} run={run} onOpen={openerOf(run)} />
            ))}
          </TableBody>
        </Table>
      )}
      {!showsTotals && runs.length > shown && (
        <Button variant="ghost" className="mx-auto my-2" onClick={() => setShown(shown + PAGE_SIZE)}>
          {t('common.showMore')}
        </Button>
      )}
    </AirSheet>
  );
}
