/*
 * Sets, changes or stops the schedule of one canvas group, in a dialog with common cron
 * expressions and a free field. Both feed the same text state, which problemOf checks once for the
 * message and once for the save button. Saving and stopping share one path, save and then write,
 * where an empty string means no schedule. The dialog closes only after the engine has accepted
 * the change.
 */
import { i18n } from '@velto/shared/i18n/instance';
import { useAtomValue } from 'jotai';
import { useState, type FormEvent } from 'react';
import { useTranslation } from 'react-i18next';
import { airSchedulesAtom } from '../../../../atoms/air.ts';
import { computeNextRuns, validateCron } from '../../../../lib/automations/cron.ts';
import { onOwnClock } from '../../../../lib/automations/own-clock.ts';
import { desktopApi } from '../../../../lib/desktop-api.ts';
import { Button } from '../../../ui/button.tsx';
import { Dialog, DialogContent, DialogFooter, DialogHeader } from '../../../ui/dialog.tsx';
import { Input } from '../../../ui/input.tsx';
import { failWith } from '../../../ui/show-failure.ts';
import { toast } from '../../../ui/toaster.tsx';
import { useAirActions } from '../../air-context.ts';

/**
 * A row counts as pressed when the text equals its cron to the character: '0 9 * * 1-5' marks the
 * weekdays row, and the same with a doubled space marks none.
 */
const COMMON = [
  { cron: '0 * * * *', labelKey: 'air.schedule.hourly' },
  { cron: '0 9 * * *', labelKey: 'air.schedule.daily' },
  { cron: '0 9 * * 1-5', labelKey: 'air.schedule.weekdays' },
  { cron: '0 9 * * 1', labelKey: 'air.schedule.weekly' },
];

/** By whether it ever comes due: unlike the form, that also lets the names of days and months through. */
function problemOf(cron: string): string | undefined {
  // Blank text is no problem here, so an untouched field shows no error; the save button tests for
  // blank on its own.
  if (!cron.trim() || computeNextRuns(cron, 1).length > 0) return undefined;
  // An expression can have valid fields and still no coming run. If validateCron has nothing to
  // say about it, the general message stands in, so that it is refused all the same.
  return validateCron(cron) ?? i18n.t('cron.invalid');
}

function CronChoice({ value, onChange }: { value: string; onChange: (cron: string) => void }) {
  const { t } = useTranslation();
  const problem = problemOf(value);
  return (
    <>
      <div className="flex flex-col gap-1">
        {COMMON.map(({ cron, labelKey }) => (
          <button
            key={cron}
            type="button"
            aria-pressed={cron === value}
            className="hover:bg-fill-2 aria-pressed:bg-accent/12 aria-pressed:text-accent-ink flex h-9 items-center justify-between rounded-md px-3"
            onClick={() => onChange(cron)}
          >
            {t(labelKey)}
            <span className="text-faint font-mono text-xs">{cron}</span>
          </button>
        ))}
      </div>
      <label className="flex flex-col gap-1.5">
        <span className="text-muted text-sm">{t('air.schedule.custom')}</span>
        <Input
          className="font-mono"
          placeholder="0 9 * * 1-5"
          spellCheck={false}
          aria-invalid={Boolean(problem)}
          value={value}
          onChange={({ target }) => onChange(target.value)}
        />
      </label>
      {problem && (
        <p role="alert" className="text-destructive-ink text-sm">
          {problem}
        </p>
      )}
    </>
  );
}

/** Open for as long as it is mounted; after a refusal it stays, with what was typed. */
export function AirScheduleDialog({ group, onClose }: { group: { id: string; name?: string }; onClose: () => void }) {
  const { t } = useTranslation();
  const air = useAirActions();
  const current = useAtomValue(airSchedulesAtom)?.crons[group.id];
  // The schedule fills the field at mount only. If the atom changes while the dialog is open, the
  // typed text stays, while the stop button follows the new value.
  const [text, setText] = useState(current ?? '');
  const [isBusy, setBusy] = useState(false);
  const name = group.name || t('common.untitled');
  const write = async (cron: string) => {
    // Pending edits go out first, since the group itself may be among those the engine doesn't
    // have yet.
    await air.flush();
    // An empty list is what stops the schedule. The entry is built before anything is sent, so a
    // failure in onOwnClock leaves the old schedule as it was.
    const next = cron ? [await onOwnClock({ cron, name: t('air.schedule.automationName', { name }) })] : [];
    await desktopApi().setAirFrameSchedules(air.workspaceId, air.canvasId, group.id, next);
    onClose();
    toast.success(t(cron ? 'air.schedule.saved' : 'air.schedule.stopped'));
  };
  // Stopping passes an empty string, saving the trimmed text. Busy ends after a failure too, so
  // that another try is possible, and since write calls onClose near its end, a failed request
  // leaves the dialog open.
  const save = (cron: string) => {
    setBusy(true);
    void write(cron)
      .catch(failWith(t('air.schedule.failed')))
      .finally(() => setBusy(false));
  };
  // Without preventDefault the browser would submit the form itself and load the page anew. Blank
  // text can't arrive here and pass for a stop, because a disabled submit button also keeps Enter
  // from submitting.
  const submit = (event: FormEvent) => {
    event.preventDefault();
    save(text.trim());
  };
  // Open is constant, so closing is up to the parent, which has to unmount the dialog on onClose.
  return (
    <Dialog open onOpenChange={onClose}>
      <DialogContent showCloseButton={false} className="max-w-[440px]">
        <form className="contents" onSubmit={submit}>
          <DialogHeader
            className="pr-0"
            title={t('air.schedule.title', { name })}
            description={t('air.schedule.body')}
          />
          <CronChoice value={text} onChange={setText} />
          <DialogFooter>
            {current && (
              <Button type="button" variant="ghost" className="mr-auto" disabled={isBusy} onClick={() => save('')}>
                {t('air.schedule.stop')}
              </Button>
            )}
            <Button type="button" variant="outline" onClick={onClose}>
              {t('common.cancel')}
            </Button>
            <Button type="submit" disabled={!text.trim() || Boolean(problemOf(text)) || isBusy}>
              {t('air.schedule.save')}
            </Button>
          </DialogFooter>
        </form>
      </DialogContent>
    </Dialog>
  );
}
