import type { AirBlockArtefact } from '@velto/shared/air/spec';
import { ForeignPage } from '@velto/ui';
import { useMemo } from 'react';
import { enclosed, framed, framedFile, type ArtefactDatum } from './artefact-runtime.ts';

interface FrameProps {
  title: string;
  className?: string;
}

/**
 * Never with the same origin: the page around it holds the client API. It is drawn unasked, so a script in it must not
 * take the keys of whoever is writing.
 */
const EnclosedPage = (props: FrameProps & { text: string; srcDoc: string }) => (
  <ForeignPage sandbox="allow-scripts" allow="focus-without-user-activation 'none'" {...props} />
);

interface ArtefactFrameProps extends FrameProps {
  artefact: AirBlockArtefact;
  data?: readonly ArtefactDatum[];
}

export function ArtefactFrame({ artefact: { kind, source }, data, title, className }: ArtefactFrameProps) {
  const page = useMemo(() => enclosed(framed({ kind, source }, data), title), [kind, source, data, title]);
  return <EnclosedPage text={source} srcDoc={page} title={title} className={className} />;
}

/** An HTML file as the page it is. A model wrote it, so it runs like an artefact. */
export function FileFrame({ html, title, className }: FrameProps & { html: string }) {
  const page = useMemo(() => enclosed(framedFile(html), title), [html, title]);
  return <EnclosedPage text={html} srcDoc={page} title={title} className={className} />;
}
