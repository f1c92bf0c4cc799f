/*
 * Turns the value of nodeViewerAtom into the one overlay that matches its kind. Nodes write the
 * atom, and closing sets it back to null. Pages and pictures load their code on first use.
 */
import { useAtom } from 'jotai';
import { lazy, Suspense, useEffect } from 'react';
import { AirAnswerReader } from './AirAnswerReader.tsx';
import { ArtefactStage } from './ArtefactStage.tsx';
import { nodeViewerAtom } from './node-viewer.ts';

const PageViewer = lazy(() => import('./PageViewer.tsx'));
const PictureViewer = lazy(() => import('./PictureViewer.tsx'));

/** Mounted once, beside the plane. */
export function NodeViewers() {
  const [viewer, show] = useAtom(nodeViewerAtom);
  const close = () => show(null);
  // The atom outlives this component, so without the reset a viewer left open would come back at
  // the next mount.
  useEffect(() => () => show(null), [show]);
  return (
    <Suspense>
      {viewer?.kind === 'answers' && <AirAnswerReader blockIds={viewer.blockIds} onClose={close} />}
      {viewer?.kind === 'artefact' && <ArtefactStage blockId={viewer.blockId} onClose={close} />}
      {viewer?.kind === 'page' && <PageViewer path={viewer.path} onClose={close} />}
      {viewer?.kind === 'pictures' && (
        <PictureViewer {...viewer} onStep={(index) => show({ ...viewer, index })} onClose={close} />
      )}
    </Suspense>
  );
}
