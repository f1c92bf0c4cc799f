/*
 * Connects events on the window to one composer: requests for focus, a changed draft and pasted
 * files. An event is handled only if `shouldHandleScopedInputEvent` accepts its detail for the
 * composer's options, so that several composers can listen at once. A focus request that is
 * already pending for the session is taken up as the effect starts, before the listeners are
 * added.
 */
import { takeFocus } from '@velto/ui/focus';
import { useEffect, type RefObject } from 'react';
import { DRAFT_CHANGED } from '../../../lib/drafts/show-draft.ts';
import {
  clearPendingFocusForSession,
  consumePendingFocusForSession,
  shouldHandleScopedInputEvent,
} from '../../../lib/focus/focus-input.ts';
import { useLatest } from '../../../lib/use-latest.ts';
import type { RichTextInputHandle } from '../editor/text-field.ts';

interface ComposerEventOptions {
  sessionId?: string;
  isFocusedPanel: boolean;
  field: RefObject<RichTextInputHandle | null>;
  setText: (text: string, isWriting?: boolean) => void;
  addFiles: (files: File[]) => boolean;
}

interface EventDetail {
  sessionId?: string;
  text?: string;
  isWriting?: boolean;
  files?: File[];
}

/** What other parts of the window ask of a composer: focus, text that comes back, pasted files. */
export function useComposerEvents(options: ComposerEventOptions): void {
  const latest = useLatest(options);
  const { sessionId, field } = options;
  useEffect(() => {
    if (consumePendingFocusForSession(sessionId)) takeFocus(field.current);
    const listen = (name: string, handle: (detail: EventDetail, event: Event) => unknown) => {
      const listener = (event: Event) => {
        const detail = (event as CustomEvent<EventDetail>).detail ?? {};
        // The options are asked for at the time of the event, so a new callback or focused panel
        // needs no new listeners.
        if (shouldHandleScopedInputEvent(detail, latest())) handle(detail, event);
      };
      window.addEventListener(name, listener);
      return () => window.removeEventListener(name, listener);
    };
    // An empty draft text is passed on, only a missing one is skipped.
    const stops = [
      listen('velto:focus-input', () => {
        // Otherwise the request could stay pending and take the focus again when the effect next
        // starts.
        clearPendingFocusForSession(sessionId);
        takeFocus(field.current);
      }),
      listen(DRAFT_CHANGED, ({ text, isWriting }) => text !== undefined && latest().setText(text, isWriting)),
      listen('velto:paste-files', ({ files }, event) => {
        // Refused files leave the event to the next listener.
        if (!files || !latest().addFiles(files)) return;
        // Another panel with the same chat gets them through the draft.
        event.stopImmediatePropagation();
        takeFocus(field.current);
      }),
    ];
    return () => {
      for (const stop of stops) stop();
    };
  }, [sessionId, field, latest]);
}
