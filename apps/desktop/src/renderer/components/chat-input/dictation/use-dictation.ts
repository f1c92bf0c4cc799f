/*
 * Connects a `Dictation` to React, to the desktop API and to a text field. `useDictation` runs one
 * recording at a time, mirrors its state for the controls and passes on each text with the one it
 * replaces. `useDictationInto` puts that text into the mounted field, or else into the stored
 * draft. A recording may outlive its component: unmounting ends it, but what was heard is still
 * read and delivered.
 */
import { describeFailure } from '@velto/shared/i18n/engine-text';
import { i18n } from '@velto/shared/i18n/instance';
import { RPC_CHANNELS } from '@velto/shared/protocol/channels';
import { offerFocus } from '@velto/ui/focus';
import { useEffect, useRef, useState, type RefObject } from 'react';
import { useOptionalAppShellContext } from '../../../context/AppShellContext.tsx';
import { beforeClose } from '../../../lib/before-close.ts';
import { desktopApi } from '../../../lib/desktop-api.ts';
import { showDraft } from '../../../lib/drafts/show-draft.ts';
import { noteUsedChat } from '../../../lib/sessions/unused-chats.ts';
import { useLatest } from '../../../lib/use-latest.ts';
import { showFailure } from '../../ui/show-failure.ts';
import { toast } from '../../ui/toaster.tsx';
import type { RichTextInputHandle } from '../editor/text-field.ts';
import { Dictation, placeDictated, type DictationHost, type DictationState } from './dictation.ts';

const isSupported = (): boolean =>
  typeof MediaRecorder !== 'undefined' &&
  navigator.mediaDevices !== undefined &&
  desktopApi().isChannelAvailable(RPC_CHANNELS.voice.TRANSCRIBE);

async function transcribe(audio: Blob): Promise<string> {
  const { text } = await desktopApi().transcribeVoice(new Uint8Array(await audio.arrayBuffer()), audio.type);
  return text;
}

/** The browser speaks English. */
const MICROPHONE_FAILURES = new Map([
  ['NotFoundError', 'dictation.noMicrophone'],
  ['NotAllowedError', 'dictation.microphoneRefused'],
  ['NotReadableError', 'dictation.microphoneBusy'],
]);

/** By then its composer may be gone. Each new try takes the place of the last one's message. */
function tellFailure(error: unknown): void {
  // Only a `DOMException` with a listed name gets a message of its own; everything else goes
  // through `describeFailure`.
  const known = error instanceof DOMException && MICROPHONE_FAILURES.get(error.name);
  const description = known ? i18n.t(known) : describeFailure(error);
  // Takes the first https link in the description, up to the next blank, and offers it as a
  // button.
  const guide = /https:\/\/\S+/.exec(description ?? '')?.[0];
  const action = guide && {
    label: i18n.t('common.open'),
    onClick: () => void desktopApi().openUrl(guide).catch(showFailure),
  };
  toast.error(i18n.t('composer.dictationFailed'), {
    id: 'dictation',
    description,
    ...(action && { action, duration: 0 }),
  });
}

export function useDictation(onText: DictationHost['onText']) {
  // The callback is looked up when a text arrives, so a recording that spans several renders
  // reaches the newest one.
  const latest = useLatest(onText);
  const running = useRef<Dictation>(undefined);
  const [state, setState] = useState<DictationState>('idle');
  const [seconds, setSeconds] = useState(0);
  const [interim, setInterim] = useState('');
  useEffect(() => () => running.current?.end('keep'), []);
  useEffect(() => {
    if (state !== 'recording') return undefined;
    // Seconds come from the clock, not from counting ticks, so late ticks add no error: 12.4
    // seconds show as 12.
    const began = Date.now();
    const timer = setInterval(() => setSeconds(Math.floor((Date.now() - began) / 1000)), 250);
    return () => clearInterval(timer);
  }, [state]);

  const stop = () => running.current?.end('keep');
  const start = async () => {
    // A second press while the browser still asks takes the first one back.
    if (running.current) return state === 'idle' ? stop() : undefined;
    setSeconds(0);
    setInterim('');
    // Settles when the dictation reaches idle, whether it was read, failed or was given up.
    const ended = Promise.withResolvers<true>();
    const dictation = new Dictation({
      transcribe,
      onText: (text, replaces) => latest()(text, replaces),
      onInterim: setInterim,
      onError: tellFailure,
      onMicrophoneGone: () => toast.warning(i18n.t('dictation.microphoneGone'), { id: 'dictation' }),
      onState(next) {
        // Idle ends a run. Clearing `running` lets the next press start a new one, and the hold on
        // closing is dropped.
        if (next === 'idle') {
          running.current = undefined;
          stopKeeping();
          ended.resolve(true);
        }
        setState(next);
      },
    });
    // Must be set before `start` is called below, since `onState` uses `stopKeeping` and may
    // report idle from within it.
    const stopKeeping = beforeClose(() => {
      dictation.end('keep');
      return ended.promise;
    });
    // Set before the wait for permission, so that a second press or an unmount finds this
    // dictation.
    running.current = dictation;
    await dictation.start();
  };
  return {
    state,
    seconds,
    interim: state === 'idle' ? '' : interim,
    start,
    stop,
    // Works during the final reading too, as `running` is kept until idle.
    cancel: () => running.current?.end('discard'),
    supported: isSupported(),
  };
}

/** Writes what it hears into a field, or into its draft once the user has left that. */
export function useDictationInto(field: RefObject<RichTextInputHandle | null>, draftId?: string) {
  const shell = useOptionalAppShellContext();
  const dictation = useDictation((heard, replaces) => {
    if (!field.current) {
      if (!draftId || !shell) return;
      const draft = shell.getDraft(draftId);
      // A draft has no caret, so its end stands in: new text is appended unless the preview to
      // replace is found.
      const { text } = placeDictated(draft, draft.length, heard, replaces);
      shell.onInputChange(draftId, text);
      showDraft(draftId, text);
      return;
    }
    const { text, caret } = placeDictated(field.current.value, field.current.selectionStart, heard, replaces);
    // The caret goes right behind the heard text, where the next call looks first for the preview
    // it replaces.
    field.current.setValue(text, caret);
  });
  const { state } = dictation;
  useEffect(() => {
    if (state === 'idle') return;
    // Runs on entering each state but idle, so the chat counts as used before any word has reached
    // its draft.
    if (draftId) noteUsedChat(draftId);
    // Enter there ends the recording, and a second one sends.
    offerFocus(field.current);
  }, [state, field, draftId]);
  return dictation;
}
