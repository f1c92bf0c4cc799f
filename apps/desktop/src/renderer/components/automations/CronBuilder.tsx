/*
 * Edits one cron schedule through presets, single fields or free text, and previews its next runs.
 * All three inputs lead to the same edit function, so they can't drift apart. The state keeps the
 * raw text beside the last schedule that had all its fields: the text is validated and summarized,
 * while the field inputs show the schedule. The owner hears each text through onTextChange, and
 * complete ones through onChange as well.
 */
import { cn } from '@velto/ui';
import { CircleAlert, Clock } from 'lucide-react';
import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import { CRON_FIELDS, describeCron, describeNextRuns, splitCron, validateCron } from '../../lib/automations/cron.ts';
import { Button } from '../ui/button.tsx';
import { Input } from '../ui/input.tsx';

/**
 * The keys are also the last part of the translation keys for the preset buttons, so renaming one
 * needs a change to the translations.
 */
const PRESETS = {
  everyMinute: '* * * * *',
  quarterHour: '*/15 * * * *',
  everyHour: '0 * * * *',
  midnight: '0 0 * * *',
  morning: '0 9 * * *',
  weekdays: '0 9 * * 1-5',
  monthly: '0 0 1 * *',
};

const HEADING = 'text-muted mb-1.5 text-sm font-medium';

export interface CronBuilderProps {
  /**
   * Left out, it becomes the weekdays preset, at nine from Monday to Friday.
   */
  value?: string;
  onChange?: (cron: string) => void;
  /** Also hears a text that isn't five fields yet, so that the owner doesn't save the one before it. */
  onTextChange?: (text: string) => void;
  timezone?: string;
  className?: string;
}

function Summary({ cron, timezone }: { cron: string; timezone?: string }) {
  const { t } = useTranslation();
  // validateCron returns a problem or nothing; runs are worked out only for a text without a
  // problem.
  const runs = validateCron(cron) ? [] : describeNextRuns(cron, timezone);
  return (
    <div className="bg-fill-1 flex flex-col gap-1 rounded-lg p-3">
      <p className="flex items-center gap-2 font-medium">
        <Clock className="text-muted size-3.5" />
        {describeCron(cron)}
      </p>
      {runs.length > 0 && (
        <div className="text-muted flex gap-2 text-sm">
          {t('cron.nextRuns')}:
          <ul className="tabular">
            {runs.map((run) => (
              <li key={run}>{run}</li>
            ))}
          </ul>
        </div>
      )}
      <p className="text-muted text-sm">
        {t('automations.labelTimezone')}: {timezone || t('automations.systemDefault')}
      </p>
    </div>
  );
}

function CronField({ name, value, onChange }: { name: string; value: string; onChange: (text: string) => void }) {
  const { t } = useTranslation();
  // An emptied field shows "*" at once; what is typed next takes its place.
  const edit = (text: string) =>
    onChange((value === '*' ? text.replace(/^\*(?=\d)|(?<=\d)\*$/, '') : text).replaceAll(/\s/g, '') || '*');
  return (
    <label className="text-muted min-w-0 text-center text-sm">
      <span className="mb-1 block truncate">{t(`cron.field.${name}`)}</span>
      <Input
        className="text-foreground px-1 text-center font-mono"
        placeholder="*"
        value={value}
        onChange={(event) => edit(event.target.value)}
      />
    </label>
  );
}

/** One schedule as presets, as five fields and as text. */
export function CronBuilder({
  value = PRESETS.weekdays,
  onChange,
  onTextChange,
  timezone,
  className,
}: CronBuilderProps) {
  const { t } = useTranslation();
  // given remembers the value last received from the owner, so that a change from outside can be
  // told from an edit made here.
  const [{ given, text, cron }, setState] = useState({ given: value, text: value, cron: value });
  // Setting state while rendering makes React render again at once with the new value, and given
  // then equals value, so it doesn't loop. If the text is "0 9 * * 1 " and the owner returns "0 9
  // * * 1", the text is kept; otherwise a space would vanish while someone is typing.
  if (given !== value) setState({ given: value, cron: value, text: value === text.trim() ? text : value });
  // Read from the last complete schedule, so the fields hold still while the free text is
  // unfinished. An empty part becomes "*".
  const fields = CRON_FIELDS.map((_, index) => splitCron(cron)[index] || '*');
  const problem = validateCron(text);
  const edit = (next: string) => {
    // Only the number of fields is tested, so onChange can also receive a schedule that
    // validateCron rejects.
    const isWhole = splitCron(next).length === CRON_FIELDS.length;
    setState({ given, text: next, cron: isWhole ? next : cron });
    onTextChange?.(next);
    if (isWhole) onChange?.(next.trim());
  };
  // A field edit rebuilds the whole text: with "0 9 * * 1-5", typing 8 in the second field gives
  // "0 8 * * 1-5". A preset is marked as pressed only if the text equals it exactly.
  return (
    <div className={cn('flex flex-col gap-3', className)}>
      <section>
        <h3 className={HEADING}>{t('cron.common')}</h3>
        <div className="flex flex-wrap gap-1.5">
          {Object.entries(PRESETS).map(([name, preset]) => (
            <Button
              key={name}
              type="button"
              size="sm"
              variant={preset === text ? 'default' : 'secondary'}
              aria-pressed={preset === text}
              onClick={() => edit(preset)}
            >
              {t(`cron.preset.${name}`)}
            </Button>
          ))}
        </div>
      </section>
      <section>
        <h3 className={HEADING}>{t('cron.custom')}</h3>
        <div className="grid grid-cols-5 gap-1.5">
          {CRON_FIELDS.map((name, index) => (
            <CronField
              key={name}
              name={name}
              value={fields[index]!}
              onChange={(field) => edit(fields.with(index, field).join(' '))}
            />
          ))}
        </div>
      </section>
      <section>
        <h3 className={HEADING}>{t('cron.advanced')}</h3>
        <Input
          aria-label={t('cron.advanced')}
          aria-invalid={Boolean(problem)}
          className="font-mono"
          placeholder="* * * * *"
          value={text}
          onChange={(event) => edit(event.target.value)}
        />
        {problem && (
          <p role="alert" className="text-destructive-ink mt-1 flex items-center gap-1.5 text-sm">
            <CircleAlert className="size-3.5 shrink-0" />
            {problem}
          </p>
        )}
      </section>
      <Summary cron={text} timezone={timezone} />
    </div>
  );
}
