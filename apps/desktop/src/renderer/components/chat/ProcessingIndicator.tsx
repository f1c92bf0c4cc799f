import { VeltoMark } from '@velto/ui';
import { useEffect, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { formatElapsed } from '../../lib/dates.ts';
import { PROCESSING_MESSAGE_KEYS } from './processing-messages.ts';

const CYCLE_MS = 10_000;

function pickKey(current?: string): string {
  const others = PROCESSING_MESSAGE_KEYS.filter((key) => key !== current);
  return others[Math.floor(Math.random() * others.length)] ?? PROCESSING_MESSAGE_KEYS[0];
}

function useElapsedSeconds(startTime: number | undefined, counting: boolean): number {
  const [seconds, setSeconds] = useState(0);
  useEffect(() => {
    const start = startTime ?? Date.now();
    const update = () => setSeconds(Math.max(0, Math.floor((Date.now() - start) / 1000)));
    update();
    if (!counting) return undefined;
    const timer = setInterval(update, 1000);
    return () => clearInterval(timer);
  }, [startTime, counting]);
  return seconds;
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
  useEffect(() => {
    if (statusMessage) return undefined;
    const timer = setInterval(() => setKey(pickKey), cycleMs);
    return () => clearInterval(timer);
  }, [statusMessage, cycleMs]);
  const text = statusMessage ?? t(key);
  return (
    <div role="status" aria-live="off" className="text-faint mt-2 flex h-7 items-center gap-2 select-none">
      <VeltoMark active className="text-accent size-3.5" />
      <span key={text} className="animate-[fade-in_0.4s_ease-in-out] truncate">
        {text}
      </span>
      {seconds >= 1 && <span className="text-faint tabular text-sm">{formatElapsed(seconds)}</span>}
    </div>
  );
}
