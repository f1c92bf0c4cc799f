import type { AirBlockArtefact } from '@velto/shared/air/spec';
import { useMemo } from 'react';
import { framed, type ArtefactDatum } from './artefact-runtime.ts';

interface ArtefactFrameProps {
  artefact: AirBlockArtefact;
  data?: readonly ArtefactDatum[];
  title: string;
}

/**
 * Never with the same origin: the page around it holds the client API. Only the window's own `frame-src` keeps the
 * frame from carrying data away by changing its address.
 */
export function ArtefactFrame({ artefact: { kind, source }, data, title }: ArtefactFrameProps) {
  const page = useMemo(() => framed({ kind, source }, data), [kind, source, data]);
  return (
    <iframe sandbox="allow-scripts" srcDoc={page} title={title} className="block size-full bg-[#fff] scheme-light" />
  );
}
