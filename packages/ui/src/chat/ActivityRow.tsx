/*
 * Draws a tool call as a row: status icon, label, target and a note if it did not simply succeed.
 * `describeTool` supplies the words and `setbackOf` the outcome, which colours icon, label and
 * note alike. Steps of a sub-agent fold out beneath their call as rows of the same kind. Text that
 * comes from a tool is shortened and escaped before it is shown, and `DrawGuard` surrounds each
 * row.
 */
import {
  Bot,
  ChevronRight,
  FilePen,
  FilePlus,
  FileText,
  Globe,
  ListChecks,
  Plug,
  Search,
  SquareTerminal,
  Wrench,
  type LucideIcon,
} from 'lucide-react';
import { memo, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { cn } from '../cn.ts';
import { DrawGuard } from '../foreign/DrawGuard.tsx';
import { ForeignIcon } from '../foreign/ForeignIcon.tsx';
import { escapeHidden, escapeToLine } from '../foreign/hidden-text.ts';
import { remoteHostOf } from '../foreign/remote-host.ts';
import { Spinner } from '../widgets/Spinner.tsx';
import { setbackOf, type Mishap } from './call-outcome.ts';
import { describeTool, type ToolKind } from './tool-label.ts';
import type { ActivityItem } from './turns.ts';

/**
 * The record is keyed by `ToolKind`, so a new kind does not compile until it has an icon here.
 */
const ICONS: Record<ToolKind, LucideIcon> = {
  read: FileText,
  edit: FilePen,
  write: FilePlus,
  run: SquareTerminal,
  search: Search,
  web: Globe,
  agent: Bot,
  steps: ListChecks,
  source: Plug,
  other: Wrench,
};

interface ActivityRowProps {
  activity: ActivityItem;
  /** Steps of the sub-agent that this call started. */
  steps?: ActivityItem[];
  onOpen?: (activity: ActivityItem) => void;
}

/**
 * Only `failed` has the destructive colour; a call that was denied or interrupted is not shown as
 * an error.
 */
const SETBACKS: Record<Mishap, { textKey: string; look: string }> = {
  failed: { textKey: 'turn.failed', look: 'text-destructive-ink' },
  interrupted: { textKey: 'turn.interrupted', look: 'text-faint' },
  denied: { textKey: 'turn.denied', look: 'text-faint' },
  refused: { textKey: 'turn.refused', look: 'text-info-ink' },
  blocked: { textKey: 'turn.blocked', look: 'text-info-ink' },
  activated: { textKey: 'turn.activated', look: 'text-faint' },
};

export function SetbackNote({ activity }: { activity: ActivityItem }) {
  const { t } = useTranslation();
  const setback = setbackOf(activity);
  if (!setback) return null;
  const { textKey, look } = SETBACKS[setback];
  return <span className={cn('max-w-3/4 shrink-0 truncate text-sm', look)}>{t(textKey)}</span>;
}

export function ActivityStatusIcon({ activity }: { activity: ActivityItem }) {
  const { kind } = describeTool(activity);
  // This comes before the choice of an icon: a call that still works shows the spinner whatever
  // its kind, also when it has gone to the background.
  if (activity.status === 'running' || activity.status === 'backgrounded')
    return <Spinner className="text-accent size-3.5" />;
  const Icon = ICONS[kind];
  const glyph = (
    <Icon
      className={cn('size-3.5', setbackOf(activity) === 'failed' ? 'text-destructive' : 'text-ghost')}
      strokeWidth={1.75}
    />
  );
  const iconUrl = activity.toolDisplayMeta?.iconDataUrl;
  // Only a source may bring its own icon, and not one for which `remoteHostOf` finds a host:
  // drawing a row must not fetch from there. The glyph also stands in as the fallback of
  // `ForeignIcon`.
  if (!iconUrl || kind !== 'source' || remoteHostOf(iconUrl)) return glyph;
  return <ForeignIcon src={iconUrl} className="size-3.5 rounded-xs" fallback={glyph} />;
}

/**
 * The rows exist only while the list is open, so a long list costs nothing when folded. They get
 * no `steps` of their own, which ends the nesting after one level.
 */
function SubSteps({ steps, onOpen }: { steps: ActivityItem[]; onOpen?: ActivityRowProps['onOpen'] }) {
  const { t } = useTranslation();
  const [isOpen, setOpen] = useState(false);
  return (
    <div className="pl-[22px]">
      <button
        type="button"
        aria-expanded={isOpen}
        className="text-faint hover:text-foreground flex h-6 items-center gap-1 rounded-xs text-sm"
        onClick={() => setOpen(!isOpen)}
      >
        <ChevronRight className={cn('size-3 transition-transform duration-150', isOpen && 'rotate-90')} />
        {t('turn.subSteps', { count: steps.length })}
      </button>
      {isOpen && steps.map((step) => <ActivityRow key={step.id} activity={step} onOpen={onOpen} />)}
    </div>
  );
}

/** No row is so wide that it shows more, and a command can be a whole file in one line. */
const MOST_CHARACTERS = 1000;
/**
 * The cut comes before the escaping, so that a huge command is not scanned in full at each
 * drawing.
 */
const lineOf = (text = ''): string => escapeToLine(text.slice(0, MOST_CHARACTERS));

function Row({ activity, steps, onOpen }: ActivityRowProps) {
  const { t } = useTranslation();
  // A known label is translated, else the tool's own name is shown. The target is set in monospace
  // with `isolate-override`, which keeps right-to-left characters from reordering a path or
  // command; for the kinds `other` and `steps` it is set as plain text.
  const { kind, labelKey, name, target, moreLines, title } = describeTool(activity);
  const label = labelKey ? t(labelKey) : lineOf(name);
  // The same test as in `ActivityStatusIcon`, so that label and icon turn red together.
  const hasFailed = setbackOf(activity) === 'failed';
  return (
    <>
      <button
        type="button"
        title={escapeHidden((title ?? target ?? '').slice(0, MOST_CHARACTERS))}
        className="group/row hover:bg-fill-1 -mx-1.5 flex h-[26px] w-[calc(100%+12px)] items-center gap-2 rounded-sm px-1.5 text-left"
        onClick={() => onOpen?.(activity)}
      >
        <span className="flex w-3.5 shrink-0 justify-center">
          <ActivityStatusIcon activity={activity} />
        </span>
        <span className={cn('text-muted shrink-0', hasFailed && 'text-destructive-ink')}>{label}</span>
        {target && (
          <span
            className={cn(
              'text-faint min-w-0 truncate',
              kind === 'other' || kind === 'steps'
                ? 'text-base'
                : 'font-mono text-[11.5px] [unicode-bidi:isolate-override]',
            )}
          >
            {lineOf(target)}
          </span>
        )}
        {moreLines ? (
          <span className="text-muted shrink-0 text-sm">{t('foreign.plusLines', { count: moreLines })}</span>
        ) : null}
        <SetbackNote activity={activity} />
        {activity.status === 'backgrounded' && (
          <span className="text-faint shrink-0 text-sm">{t('turn.inBackground')}</span>
        )}
      </button>
      {steps && steps.length > 0 && <SubSteps steps={steps} onOpen={onOpen} />}
    </>
  );
}

/**
 * One line for one tool call. Its height never changes, whatever becomes known about the call. What a tool makes of its
 * input can't take down the steps around it.
 */
export const ActivityRow = memo(function ActivityRow(props: ActivityRowProps) {
  // `Row` is an element here and not a function call, so what `describeTool` throws is thrown
  // below `DrawGuard`, where it can be caught. The fallback therefore uses nothing but `toolName`.
  // As the component is memoized, a changed call must arrive as a new `activity` object, or the
  // row stays as it was.
  const { toolName } = props.activity;
  const nameAlone = <p className="text-muted h-[26px] truncate leading-[26px]">{lineOf(toolName)}</p>;
  return (
    <DrawGuard text="" fallback={nameAlone} resetKey={props.activity}>
      <Row {...props} />
    </DrawGuard>
  );
});
