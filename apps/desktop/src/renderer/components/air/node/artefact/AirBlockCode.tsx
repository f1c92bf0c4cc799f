/*
 * Shows a block's script in an editable field with a run button and the result of its last run.
 * Typing changes the local copy at once and is passed up through onChange, while a new code.source
 * from the canvas replaces that copy. Running sends the text in the field and locks the button
 * until the promise settles; what was printed then arrives through the code prop. If the source
 * has hidden characters, a second view spells them out, so that the user sees them before running
 * it.
 */
import { codeLabel, type AirBlockCode as Code } from '@velto/shared/air/spec';
import { cn, escapeHidden, ForeignText, Spinner } from '@velto/ui';
import { Play, Square } from 'lucide-react';
import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import { reportError } from '../../../../lib/error-reporter.ts';
import { formatDuration } from '../../../../lib/figures.ts';
import { Button } from '../../../ui/button.tsx';
import { CONTROL_MARKS } from '../control-marks.ts';

/**
 * The field grows with its lines within these bounds: 1 line gives 3 rows, 30 lines give 14 and
 * the rest scrolls.
 */
const MIN_ROWS = 3;
const MAX_ROWS = 14;
const LABEL = 'text-xs font-medium tracking-wide uppercase';

interface AirBlockCodeProps {
  code: Code;
  /** Resolves when the result is on the block. */
  onRun: (source: string) => Promise<void>;
  onChange: (source: string) => void;
}

/** A mark of a running script; no control, since a run ends only by itself. */
export function CodeStopHint() {
  return <Square aria-hidden className="text-faint size-3 shrink-0 animate-pulse fill-current" />;
}

function Printed({ output, error }: Code) {
  const { t } = useTranslation();
  // An error takes precedence over output, and a script that printed nothing without failing
  // leaves no box at all.
  if (!error && !output) return null;
  return (
    <div
      role="status"
      className={cn('border-line border-t px-3 py-2', error ? 'bg-destructive/8 text-destructive-ink' : 'bg-fill-1')}
    >
      <p className={cn(LABEL, !error && 'text-faint')}>{t(error ? 'air.code.failed' : 'air.code.output')}</p>
      <pre
        tabIndex={0}
        className="mt-1 max-h-48 overflow-auto font-mono text-sm wrap-anywhere whitespace-break-spaces select-text"
      >
        {error || output}
      </pre>
    </div>
  );
}

/** A block's script, which runs only when the user says so. */
export function AirBlockCode({ code, onRun, onChange }: AirBlockCodeProps) {
  const { t } = useTranslation();
  // Local to this component and set by its own button, so it says nothing of a run started
  // elsewhere.
  const [isBusy, setBusy] = useState(false);
  // The canvas hands an edit back a moment later; a field that waited for that would lose its caret.
  const [typed, setTyped] = useState({ over: code.source, source: code.source });
  // over remembers which code.source the local text was based on. When the canvas hands back
  // another one, after an edit or a restored version, both are set to it during the render, so no
  // stale text is painted. The next pass finds them equal and stops.
  if (typed.over !== code.source) setTyped({ over: code.source, source: code.source });
  const { source } = typed;
  const label = codeLabel(code.language);
  // Takes the typed text rather than code.source, which may lag behind the field.
  const run = () => {
    setBusy(true);
    // The catch comes before finally, so a failed run is reported and the button is released all
    // the same.
    onRun(source)
      .catch(reportError)
      .finally(() => setBusy(false));
  };
  return (
    <section {...CONTROL_MARKS} className="border-line-strong cursor-auto overflow-hidden rounded-lg border">
      <header className="bg-fill-1 border-line flex h-9 items-center gap-2 border-b pr-1.5 pl-3">
        <span className={cn(LABEL, 'text-faint flex flex-1 items-center gap-1.5')}>
          {label}
          {isBusy && <CodeStopHint />}
        </span>
        {!isBusy && code.ms !== undefined && (
          <span className="text-faint tabular text-xs">{formatDuration(code.ms)}</span>
        )}
        <Button
          variant="secondary"
          className="h-6 gap-1.5 px-2 text-sm [&_svg]:size-3"
          title={t('air.code.run')}
          disabled={isBusy || !source.trim()}
          onClick={run}
        >
          {isBusy ? <Spinner /> : <Play />}
          {t(isBusy ? 'air.code.running' : 'air.code.run')}
        </Button>
      </header>
      <textarea
        aria-label={label}
        value={source}
        rows={Math.min(Math.max(source.split('\n').length, MIN_ROWS), MAX_ROWS)}
        spellCheck={false}
        wrap="off"
        className="block w-full resize-none overflow-x-auto px-3 py-2 font-mono text-sm leading-5 outline-none"
        onChange={({ target }) => {
          // over stays as it was, or the check above would see a difference on the next render and
          // undo the keystroke.
          setTyped({ ...typed, source: target.value });
          onChange(target.value);
        }}
      />
      {escapeHidden(source) !== source && (
        <div className="bg-info/8 border-line max-h-48 overflow-auto border-t px-3 py-2 text-sm">
          <p className={cn(LABEL, 'text-info-ink')}>{t('air.code.hiddenCharacters')}</p>
          <ForeignText isCode className="font-mono">
            {source}
          </ForeignText>
        </div>
      )}
      <Printed {...code} />
    </section>
  );
}
