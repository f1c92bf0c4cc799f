import { useEffect, type RefObject } from 'react';
import { DRAFT_REPLACED } from '../../../lib/drafts/show-draft.ts';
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
  disabled: boolean;
  field: RefObject<RichTextInputHandle | null>;
  setText: (text: string) => void;
  addFiles: (files: File[]) => boolean;
  reloadFiles: () => void;
}

interface EventDetail {
  sessionId?: string;
  text?: string;
  files?: File[];
}

/** What other parts of the window ask of a composer: focus, text that comes back, pasted files. */
export function useComposerEvents(options: ComposerEventOptions): void {
  const latest = useLatest(options);
  const { sessionId, field } = options;
  useEffect(() => {
    if (consumePendingFocusForSession(sessionId)) field.current?.focus();
    const listen = (name: string, handle: (detail: EventDetail) => void) => {
      const listener = (event: Event) => {
        const detail = (event as CustomEvent<EventDetail>).detail ?? {};
        if (shouldHandleScopedInputEvent(detail, latest())) handle(detail);
      };
      window.addEventListener(name, listener);
      return () => window.removeEventListener(name, listener);
    };
    const stops = [
      listen('velto:focus-input', () => {
        clearPendingFocusForSession(sessionId);
        field.current?.focus();
      }),
      listen('velto:restore-input', ({ text }) => latest().setText(text ?? '')),
      listen(DRAFT_REPLACED, ({ text }) => {
        latest().setText(text ?? '');
        latest().reloadFiles();
      }),
      listen('velto:paste-files', ({ files }) => {
        if (files && latest().addFiles(files)) field.current?.focus();
      }),
    ];
    return () => {
      for (const stop of stops) stop();
    };
  }, [sessionId, field, latest]);
}
