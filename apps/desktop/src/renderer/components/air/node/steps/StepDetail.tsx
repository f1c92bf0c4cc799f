/*
 * Shows what lies behind a step's line: its arguments as indented JSON, its output and its error,
 * each in a scrolling box with a copy button. `hasDetail` lets the timeline decide whether a step
 * can be opened at all, and its test must agree with the sections drawn here, or a row would open
 * on nothing.
 */
import { translateEngineText } from '@velto/shared/i18n/engine-text';
import { cn, CopyButton, escapeHidden, type ActivityItem } from '@velto/ui';
import { useTranslation } from 'react-i18next';
import { CONTROL_MARKS } from '../control-marks.ts';

const OUTPUT_CAP = 4000;

/**
 * Missing input counts as no arguments, just like an empty object.
 */
const hasArguments = ({ toolInput = {} }: ActivityItem) => Object.keys(toolInput).length > 0;
export const hasDetail = (step: ActivityItem): boolean =>
  Boolean(step.error || step.content?.trim()) || hasArguments(step);

function Section({ title, text, className }: { title: string; text: string; className: string }) {
  const { t } = useTranslation();
  // The cap limits only what is drawn. Of 4,001 characters the first 4,000 appear, followed by an
  // ellipsis and a note, while the copy button still gets the full text.
  const isCut = text.length > OUTPUT_CAP;
  return (
    <section>
      <h4 className="text-faint flex items-center justify-between text-xs font-medium">
        {title}
        <CopyButton text={text} className="size-6 [&>svg]:size-3" />
      </h4>
      <pre
        tabIndex={0}
        className={cn(
          'bg-fill-1 overflow-auto rounded-md px-2.5 py-2 font-mono text-xs wrap-anywhere whitespace-break-spaces select-text',
          className,
        )}
      >
        {escapeHidden(isCut ? `${text.slice(0, OUTPUT_CAP)}\n…` : text)}
      </pre>
      {isCut && <p className="text-faint mt-1 text-xs">{t('air.timeline.truncated')}</p>}
    </section>
  );
}

export function StepDetail({ step }: { step: ActivityItem }) {
  const { t } = useTranslation();
  // Output that merely repeats the error is skipped, so a failed step doesn't show the same text
  // twice.
  const { toolInput, content = '', error } = step;
  return (
    <div {...CONTROL_MARKS} className="flex cursor-auto flex-col gap-1 pb-2 pl-7">
      {hasArguments(step) && (
        <Section title={t('air.timeline.arguments')} text={JSON.stringify(toolInput, null, 2)} className="max-h-40" />
      )}
      {content.trim() && content !== error && (
        <Section title={t('air.timeline.output')} text={content} className="max-h-64" />
      )}
      {error && (
        <Section
          title={t('air.timeline.error')}
          text={translateEngineText(error.trimEnd())}
          className="text-destructive-ink max-h-40"
        />
      )}
    </div>
  );
}
