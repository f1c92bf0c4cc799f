/*
 * Gives the day picker the app's look, icons and language. The constants hold the locales, arrows
 * and classes for its parts, and `Calendar` lays the caller's options over them piece by piece, so
 * that an override touches only what it names.
 */
import { cn } from '@velto/ui';
import { ChevronDown, ChevronLeft, ChevronRight, ChevronUp } from 'lucide-react';
import { DayPicker, type ChevronProps, type ClassNames, type DayPickerProps } from 'react-day-picker';
import { de, enUS, es, hu, ja, pl, uk, zhCN } from 'react-day-picker/locale';
import { useTranslation } from 'react-i18next';
import { buttonVariants } from '../button.tsx';

/**
 * Keyed by the language code of i18n. A language that isn't listed, English among them, gets
 * `enUS`.
 */
const LOCALES: Record<string, typeof enUS> = { de, es, hu, ja, pl, uk, 'zh-Hans': zhCN };
const CHEVRONS = { left: ChevronLeft, right: ChevronRight, up: ChevronUp, down: ChevronDown };
const STEP = buttonVariants({ variant: 'ghost', size: 'icon', className: 'size-[30px] aria-disabled:opacity-50' });

/**
 * Keyed by the day picker's own names for its parts. A selected day is painted on its button, but
 * `range_middle` adds the class `within`, which switches the `not-[.within]` rules off: the ends
 * of a range stand out, and the days between keep the plain fill.
 */
const LOOK: Partial<ClassNames> = {
  root: 'w-fit select-none',
  months: 'relative flex flex-col gap-4 md:flex-row',
  month: 'flex w-full flex-col gap-1',
  nav: 'pointer-events-none absolute inset-x-0 top-0 flex justify-between *:pointer-events-auto',
  button_previous: STEP,
  button_next: STEP,
  month_caption: 'flex h-[30px] items-center justify-center px-[30px] font-medium',
  caption_label: 'flex items-center gap-0.5',
  dropdowns: 'flex items-center gap-1',
  dropdown_root:
    'hover:bg-fill-2 has-focus-visible:ring-accent relative rounded-sm px-1.5 py-0.5 has-focus-visible:ring-2',
  dropdown: 'bg-popover absolute inset-0 opacity-0',
  month_grid: 'w-full border-separate border-spacing-y-0.5',
  weekday: 'text-faint h-6 text-xs font-normal',
  day: 'tabular h-[30px] p-0 text-center',
  day_button: 'hover:bg-fill-2 size-full min-w-[30px] rounded-md',
  today: 'text-accent-ink font-semibold',
  outside: 'text-faint',
  disabled: 'pointer-events-none opacity-35',
  hidden: 'invisible',
  selected: 'not-[.within]:*:bg-foreground! not-[.within]:*:text-background not-[.within]:*:shadow-xs',
  range_middle: 'within bg-fill-2',
  range_start: 'bg-fill-2 rounded-l-md',
  range_end: 'bg-fill-2 rounded-r-md',
};

function Chevron({ orientation = 'left' }: ChevronProps) {
  const Icon = CHEVRONS[orientation];
  return <Icon className="size-3.5" />;
}

/** A month in the window's language. Takes every option of the day picker. */
export function Calendar({ classNames, formatters, components, labels, ...props }: DayPickerProps) {
  const { language } = useTranslation().i18n;
  // A copy, because the loop writes into it and `LOOK` is shared by every calendar.
  const look = { ...LOOK };
  // Classes are added per part: `{ day: 'p-1' }` is joined to those of `day` and leaves the other
  // parts as they are.
  for (const part of Object.keys(classNames ?? {}) as (keyof ClassNames)[])
    look[part] = cn(LOOK[part], classNames?.[part]);
  // Formatters, labels and components are spread after their defaults, so passing one keeps the
  // others. The remaining props come last and can replace even `locale`.
  return (
    <DayPicker
      showOutsideDays
      locale={LOCALES[language] ?? enUS}
      classNames={look}
      formatters={{ formatMonthDropdown: (month) => month.toLocaleString(language, { month: 'short' }), ...formatters }}
      labels={{ labelDayButton: (day) => day.toLocaleDateString(language, { dateStyle: 'full' }), ...labels }}
      components={{ Chevron, ...components }}
      {...props}
    />
  );
}
