/*
 * Draws the controls of a dictation from the state that `useDictation` hands over. One button
 * starts and stops the recording, and a second one gives it up in any state but idle.
 */
import { cn, IconButton, Spinner } from '@velto/ui';
import { Mic, X } from 'lucide-react';
import { useTranslation } from 'react-i18next';
import type { useDictation } from './use-dictation.ts';

/**
 * Minutes are not padded and do not roll over into hours: 65 gives 1:05, and 3600 gives 60:00.
 */
const asClock = (seconds: number) => `${Math.floor(seconds / 60)}:${String(seconds % 60).padStart(2, '0')}`;

export function DictationButton(dictation: ReturnType<typeof useDictation>) {
  const { t } = useTranslation();
  const { supported, state, seconds, start, stop, cancel } = dictation;
  if (!supported) return null;
  // While the browser still asks for the microphone the state is idle, so another press calls
  // `start` again, which takes the request back.
  const isRecording = state === 'recording';
  return (
    <>
      {state !== 'idle' && <IconButton icon={<X />} label={t('common.cancel')} onClick={cancel} />}
      {isRecording && (
        <span role="timer" className="text-destructive-ink text-sm tabular-nums">
          {asClock(seconds)}
        </span>
      )}
      {state === 'transcribing' && (
        <span role="status" className="text-muted text-sm max-md:sr-only">
          {t('dictation.reading')}
        </span>
      )}
      <IconButton
        icon={state === 'transcribing' ? <Spinner /> : <Mic />}
        label={t('composer.dictate')}
        aria-pressed={isRecording}
        disabled={state === 'transcribing'}
        className={cn(isRecording && 'bg-destructive/10 text-destructive-ink')}
        onClick={isRecording ? stop : () => void start()}
      />
    </>
  );
}
