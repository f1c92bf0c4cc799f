/*
 * Shows a mark, a line of text and the seconds gone by. The text is the caller's status message
 * or, without one, a translated phrase that changes at an interval. Phrase and clock run on
 * separate timers, and either text passes through the same fading label.
 */
import { cn, VeltoMark } from '@velto/ui';
import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import { formatElapsed } from '../../lib/dates.ts';
import { useInterval, useNow } from '../../lib/use-interval.ts';
import { useLeaving } from '../../lib/use-leaving.ts';

export const PROCESSING_MESSAGE_KEYS = [
  'chat.processing.thinking',
  'chat.processing.pondering',
  'chat.processing.contemplating',
  'chat.processing.reasoning',
  'chat.processing.processing',
  'chat.processing.computing',
  'chat.processing.considering',
  'chat.processing.reflecting',
  'chat.processing.deliberating',
  'chat.processing.cogitating',
  'chat.processing.ruminating',
  'chat.processing.musing',
  'chat.processing.workingOnIt',
  'chat.processing.onIt',
  'chat.processing.crunching',
  'chat.processing.brewing',
  'chat.processing.connectingDots',
  'chat.processing.mullingItOver',
  'chat.processing.deepInThought',
  'chat.processing.hmm',
  'chat.processing.letMeSee',
  'chat.processing.oneMoment',
  'chat.processing.holdOn',
  'chat.processing.bearWithMe',
  'chat.processing.justASec',
  'chat.processing.hangTight',
  'chat.processing.gettingThere',
  'chat.processing.almost',
  'chat.processing.working',
  'chat.processing.busyBusy',
  'chat.processing.whirring',
  'chat.processing.churning',
  'chat.processing.percolating',
  'chat.processing.simmering',
  'chat.processing.cooking',
  'chat.processing.baking',
  'chat.processing.stirring',
  'chat.processing.spinningUp',
  'chat.processing.warmingUp',
  'chat.processing.revving',
  'chat.processing.buzzing',
  'chat.processing.humming',
  'chat.processing.ticking',
  'chat.processing.clicking',
  'chat.processing.whizzing',
  'chat.processing.zooming',
  'chat.processing.zipping',
  'chat.processing.chugging',
  'chat.processing.trucking',
  'chat.processing.rolling',
] as const;

/**
 * How long a phrase stays when the caller gives no cycleMs.
 */
const CYCLE_MS = 10_000;
/**
 * Must equal the duration-400 class in Label: a shorter hold would cut the fade off, a longer one
 * would leave an empty line.
 */
const FADE_MS = 400;

/**
 * Leaves the current key out of the draw, so no phrase follows itself. Without a current key
 * nothing is left out. Math.random stays below 1, so the index stays within the list.
 */
function pickKey(current?: string): string {
  const others = PROCESSING_MESSAGE_KEYS.filter((key) => key !== current);
  return others[Math.floor(Math.random() * others.length)] ?? PROCESSING_MESSAGE_KEYS[0];
}

function useElapsedSeconds(startTime: number | undefined, counting: boolean): number {
  const now = useNow(counting ? 1000 : undefined);
  // Keeps the time of the first render, since useState ignores later values. It is the start when
  // no startTime is given, and a new mount then begins at zero again.
  const [firstDrawnAt] = useState(now);
  // Start 10000 and now 12900 give 2.9, shown as 2 seconds. A start later than now would be
  // negative and becomes 0.
  return Math.max(0, Math.floor((now - (startTime ?? firstDrawnAt)) / 1000));
}

/** A text fades out before the next one fades in. */
function Label({ text }: { text: string }) {
  // While an old text is leaving, it is drawn at zero opacity in place of the new one. Once none
  // is leaving, the new text takes the span and the opacity returns.
  const leaver = useLeaving([text], String, FADE_MS).find(({ isLeaving }) => isLeaving);
  return (
    <span className={cn('truncate transition-opacity duration-400 ease-in-out', leaver && 'opacity-0')}>
      {leaver?.item ?? text}
    </span>
  );
}

interface ProcessingIndicatorProps {
  /** Held outside, so that the count survives a new mount. */
  startTime?: number;
  statusMessage?: string;
  /** How long each of its own messages stays. */
  cycleMs?: number;
  /** Without it the seconds stand still. */
  counting?: boolean;
}

/** Says that the agent works. It takes the line in which the finished turn shows its buttons, so nothing moves. */
export function ProcessingIndicator({
  startTime,
  statusMessage,
  cycleMs = CYCLE_MS,
  counting = true,
}: ProcessingIndicatorProps) {
  const { t } = useTranslation();
  const seconds = useElapsedSeconds(startTime, counting);
  const [key, setKey] = useState(() => pickKey());
  // React calls pickKey with the current key, so the interval needs no fresh closure to avoid a
  // repeat. With a status message there is no cycle, as the phrase would not be seen.
  useInterval(() => setKey(pickKey), statusMessage ? undefined : cycleMs);
  return (
    <div role="status" aria-live="off" className="text-faint mt-2 flex h-7 items-center gap-2 select-none">
      <VeltoMark active className="text-accent size-3.5" />
      <Label text={statusMessage ?? t(key)} />
      {seconds >= 1 && <span className="text-faint tabular text-sm">{formatElapsed(seconds)}</span>}
    </div>
  );
}
