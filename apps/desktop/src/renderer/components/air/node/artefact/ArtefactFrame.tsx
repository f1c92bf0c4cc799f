import type { AirBlockArtefact } from '@velto/shared/air/spec';
import { ForeignPage } from '@velto/ui';
import { useMemo } from 'react';
import { enclosed, framed, type ArtefactDatum } from './artefact-runtime.ts';

interface ArtefactFrameProps {
  artefact: AirBlockArtefact;
  data?: readonly ArtefactDatum[];
  title: string;
  className?: string;
}

/**
 * Never with the same origin: the page around it holds the client API. It is drawn unasked, so a script in it must not
 * take the keys of whoever is writing.
 */
export function ArtefactFrame({ artefact: { kind, source }, data, title, className }: ArtefactFrameProps) {
  const page = useMemo(() => enclosed(framed({ kind, source }, data), title), [kind, source, data, title]);
  return (
    <ForeignPage
      text={source}
      sandbox="allow-scripts"
      allow="focus-without-user-activation 'none'"
      srcDoc={page}
      title={title}
      className={className}
    />
  );
}
