import { useMemo, useSyncExternalStore } from 'react';
import { getComponentById } from '../registry/index.ts';
import { readStageRequest } from './stage-address.ts';
import { Stage } from './Stage.tsx';

function onHashChange(listener: () => void) {
  window.addEventListener('hashchange', listener);
  return () => window.removeEventListener('hashchange', listener);
}

/** A page of its own inside the preview box, so that an entry has a window's width and its dialogs cover no control. */
export function StagePage() {
  const hash = useSyncExternalStore(onHashChange, () => location.hash);
  const { id, variant, edits, run } = useMemo(() => readStageRequest(hash), [hash]);
  const entry = getComponentById(id);
  return entry && <Stage key={`${id} ${variant} ${run}`} entry={entry} variant={variant} edits={edits} />;
}
