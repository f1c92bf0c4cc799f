/*
 * Splits, checks and describes cron expressions of five fields for display, and computes their
 * next runs. Descriptions and checks look at the text of the fields alone, while the run times
 * come from Cron. Wording and date formats follow the current i18n language.
 */
import { attempt } from '@velto/core/attempt';
import { i18n } from '@velto/shared/i18n/instance';
import { Cron } from 'croner';

export const CRON_FIELDS = ['minute', 'hour', 'day', 'month', 'weekday'] as const;

/**
 * An empty text gives one empty field, not none, and so fails the count of five.
 */
export const splitCron = (cron: string): string[] => cron.trim().split(/\s+/);

const isNumber = (field: string) => /^\d+$/.test(field);
const isListOfDays = (field: string) => /^[0-7]([,-][0-7])*$/.test(field);
const pad = (field: string) => field.padStart(2, '0');

/** Of a schedule's field, as in "1,3-5". */
export function nameWeekdays(field: string): string {
  // A single day is written out, as "Monday" for "1"; lists and ranges use short names.
  const format = new Intl.DateTimeFormat(i18n.language, { weekday: isNumber(field) ? 'long' : 'short' });
  // January 2023 began on a Sunday, which is both 0 and 7.
  const name = (day: string) => format.format(new Date(2023, 0, 1 + Number(day)));
  // Separators go first, so that a comma or hyphen within a name is left alone. In English "1,3-5"
  // becomes "1, 3–5" and then "Mon, Wed–Fri".
  return field.replaceAll(',', ', ').replaceAll('-', '–').replaceAll(/\d/g, name);
}

function describeTimeOfDay(time: string, day: string, weekday: string): string | undefined {
  // A day of the month is put into words only as a single number with any weekday. Undefined makes
  // the caller fall back to the expression.
  if (day !== '*') return weekday === '*' && isNumber(day) ? i18n.t('cron.monthly', { day, time }) : undefined;
  if (weekday === '*') return i18n.t('cron.daily', { time });
  if (weekday === '1-5') return i18n.t('cron.weekdays', { time });
  if (weekday === '0,6') return i18n.t('cron.weekends', { time });
  return isListOfDays(weekday) ? i18n.t('cron.onWeekday', { time, weekday: nameWeekdays(weekday) }) : undefined;
}

/** Words only where they cover every field; any other expression stands for itself. */
export function describeCron(cron: string): string {
  const fields = splitCron(cron);
  if (fields.length !== CRON_FIELDS.length) return i18n.t('cron.invalid');
  const [minute, hour, day, month, weekday] = fields as [string, string, string, string, string];
  if ([hour, day, month, weekday].every((field) => field === '*')) {
    if (minute === '*') return i18n.t('cron.preset.everyMinute');
    if (/^\*\/\d+$/.test(minute)) return i18n.t('cron.everyMinutes', { minutes: minute.slice(2) });
    if (isNumber(minute)) return i18n.t('cron.hourly', { minute: pad(minute) });
  }
  if (!isNumber(minute) || !isNumber(hour) || month !== '*') return cron;
  return describeTimeOfDay(`${pad(hour)}:${pad(minute)}`, day, weekday) ?? cron;
}

/** Looks at the form only, not at the ranges. */
export function validateCron(cron: string): string | undefined {
  const fields = splitCron(cron);
  if (fields.length !== CRON_FIELDS.length) return i18n.t('cron.needsFiveParts');
  // Finds the first field of the wrong form, so one message names one field. "99" passes as an
  // hour, "MON" doesn't pass as a weekday.
  const index = fields.findIndex((field) => !/^(?:\*|\*\/\d+|[\d,/-]+)$/.test(field));
  if (index < 0) return undefined;
  return i18n.t('cron.invalidValue', { label: i18n.t(`cron.field.${CRON_FIELDS[index]}`), value: fields[index] });
}

export function computeNextRuns(cron: string, count = 3, timezone?: string): Date[] {
  // An empty timezone counts as none given, and the empty list is the fallback if the expression
  // can't be parsed.
  return attempt(() => new Cron(cron, { mode: '5-part', timezone: timezone || undefined }).nextRuns(count), []);
}

/** On the clock of the schedule's own zone, as its description is. */
export function describeNextRuns(cron: string, timezone?: string): string[] {
  const runs = computeNextRuns(cron, 3, timezone);
  const write = (run: Date, options: Intl.DateTimeFormatOptions) =>
    run.toLocaleString(i18n.language, { ...options, timeZone: timezone || undefined });
  // The year is written only if the runs fall in different ones, as with 31 December and 1
  // January, judged in the schedule's zone.
  const spansYears = new Set(runs.map((run) => write(run, { year: 'numeric' }))).size > 1;
  return runs.map((run) => {
    const day = write(run, {
      weekday: 'short',
      month: 'short',
      day: 'numeric',
      year: spansYears ? 'numeric' : undefined,
    });
    // `h23` writes midnight as 00:00 in every language.
    return `${day} ${write(run, { hour: '2-digit', minute: '2-digit', hourCycle: 'h23' })}`;
  });
}
