import { findBlock, isLive } from '@velto/shared/air/spec';
import { i18n } from '@velto/shared/i18n/instance';
import { useLayoutEffect } from 'react';
import { useLatest } from '../../../lib/use-latest.ts';
import { holdDraft } from '../../ui/hold-unsaved.tsx';
import { useAirActions } from '../air-context.ts';

interface Writing {
  blockId: string;
  draftId: string;
  title: string;
  text: string;
}

/**
 * Another window, or an agent, can bin a card in which somebody is writing. The next letters would be the canvas's own
 * keys, and open a new chat for the rest of the sentence.
 */
export function useWordsOfBinned(read: () => Writing): void {
  const air = useAirActions();
  const latest = useLatest(read);
  // Of a layout effect, the end comes while the field still has the focus.
  useLayoutEffect(
    () => () => {
      const { blockId, draftId, title, text } = latest()();
      const block = findBlock(air.getState().canvas, blockId);
      const isWriting = document.activeElement?.closest<HTMLElement>('[data-composer]')?.dataset.composer === draftId;
      if (isWriting && text && !(block && isLive(block))) holdDraft(text, title || i18n.t('common.untitled'), true);
    },
    [air, latest],
  );
}
