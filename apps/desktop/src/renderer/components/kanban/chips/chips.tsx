/*
 * Small display pieces from which tiles and subtask rows are put together: badges, chips, dots,
 * marks and ages. None of them handles a click; they show what their props say, with wording from
 * the translations and the model catalog. The colors are mixed in CSS, so a piece can take any CSS
 * color.
 */
import { getModelDisplayName, getModelProvider, getModelShortName } from '@velto/shared/config/models';
import { cn } from '@velto/ui';
import { Flag, ShieldAlert } from 'lucide-react';
import { useTranslation } from 'react-i18next';
import { useAge } from '../../../hooks/use-age.ts';
import { formatDollars } from '../../../lib/figures.ts';
import { getProviderIcon } from '../../../lib/providers/provider-icons.ts';
import { useStatusLabel, type SessionStatus } from '../../entities/statuses/session-status.tsx';
import { ProviderIcon } from '../../ui/display/provider-icon.tsx';
import type { KanbanProject, KanbanTask } from '../types.ts';

/**
 * `tint('red', 12)` gives `color-mix(in srgb, red 12%, transparent)`. The browser does the mixing,
 * so variables and `currentColor` work as well, which code that parsed hex values could not
 * handle.
 */
export const tint = (color: string, percent: number): string => `color-mix(in srgb, ${color} ${percent}%, transparent)`;
export const formatCost = (usd: number): string => formatDollars(usd, 2);

/**
 * Without a color the inline style sets nothing, and the gray of the `bg-ghost` class shows.
 */
export const Dot = ({ color }: { color?: string }) => (
  <span aria-hidden className="bg-ghost size-2 shrink-0 rounded-full" style={{ background: color }} />
);

/** `label` stands in place of the status's own. */
export function StatusBadge({
  status,
  live = false,
  label,
}: {
  status: SessionStatus;
  live?: boolean;
  label?: string;
}) {
  const labelOf = useStatusLabel();
  // The text mixes 60% of this color with the foreground color, which keeps it close to the
  // theme's text. The background has 12% of it, the dot the full color.
  const color = status.resolvedColor;
  return (
    <span
      className="inline-flex h-5 max-w-full items-center gap-1.5 rounded-full px-2 text-xs font-medium"
      style={{ color: `color-mix(in srgb, ${color} 60%, var(--color-foreground))`, background: tint(color, 12) }}
    >
      <span aria-hidden className="relative size-1.5 shrink-0 rounded-full" style={{ background: color }}>
        {live && <span className="absolute inset-0 rounded-full bg-inherit motion-safe:animate-ping" />}
      </span>
      <span className="truncate">{label ?? labelOf(status)}</span>
    </span>
  );
}

/**
 * An id with a slash, such as `a/b`, gets the short name even where `short` is not set. A model
 * without a known provider or icon shows a gray dot.
 */
export function ModelChip({ model, short, className }: { model: string; short?: boolean; className?: string }) {
  return (
    <span className={cn('text-muted inline-flex min-w-0 items-center gap-1 text-xs', className)}>
      <ProviderIcon src={getProviderIcon(getModelProvider(model) ?? '')} fallback={<Dot />} className="size-3" />
      <span className="truncate">
        {short || model.includes('/') ? getModelShortName(model) : getModelDisplayName(model)}
      </span>
    </span>
  );
}

export const ProjectTag = ({ project }: { project: KanbanProject }) => (
  <span className="text-muted inline-flex min-w-0 items-center gap-1.5 text-sm">
    <Dot color={project.color} />
    <span className="truncate">{project.name}</span>
  </span>
);

/**
 * Both marks are optional: a subtask row passes no flag and so shows at most the shield. The icons
 * have no text beside them, so their labels are all that a screen reader gets.
 */
export function TaskMarks({ isFlagged, hasPendingPrompt }: Pick<KanbanTask, 'isFlagged' | 'hasPendingPrompt'>) {
  const { t } = useTranslation();
  return (
    <>
      {hasPendingPrompt && (
        <ShieldAlert aria-label={t('chat.waitingForYou')} className="text-info-ink size-3.5 shrink-0" />
      )}
      {isFlagged && <Flag aria-label={t('sidebar.flagged')} className="text-info size-3.5 shrink-0 fill-current" />}
    </>
  );
}

/**
 * A component, because the footer shows the age only for some tasks and a hook may not be called
 * conditionally. Digits of equal width keep the text steady as the age changes.
 */
export const Age = ({ time }: { time?: number }) => <span className="tabular-nums">{useAge(time)}</span>;
