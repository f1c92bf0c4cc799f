import { useEffect } from 'react';
import { useAppShellContext } from '../../../context/AppShellContext.tsx';
import { holdKeysFor } from '../../chat-input/index.ts';
import { draftIdOf } from '../node/node-input.ts';
import { usePlaneState } from './plane-state.ts';

const isDrawn = (draftId: string): boolean => document.querySelector(`[data-composer="${draftId}"]`) !== null;

/**
 * A chat or prompt that is opened out of view is drawn when the view has come near it. Until then its writer's letters
 * would be lost, and a space would press the button once more that has made it.
 */
export function useKeysOfOpened(): void {
  const { store, zoomedId, editingId } = usePlaneState();
  const { sendMessageKey } = useAppShellContext();
  useEffect(() => {
    let opened: string | undefined;
    let endWait: (() => void) | undefined;
    const follow = () => {
      const id = store.get(editingId) ?? store.get(zoomedId);
      if (id === opened) return;
      opened = id;
      endWait?.();
      const isAwaited = id && !isDrawn(draftIdOf(id)) && !matchMedia('(pointer: coarse)').matches;
      endWait = isAwaited ? holdKeysFor(draftIdOf(id), sendMessageKey) : undefined;
    };
    const stops = [zoomedId, editingId].map((atom) => store.sub(atom, follow));
    return () => {
      for (const stop of stops) stop();
      endWait?.();
    };
  }, [store, zoomedId, editingId, sendMessageKey]);
}
