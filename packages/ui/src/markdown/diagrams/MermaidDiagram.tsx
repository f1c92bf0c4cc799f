import type { MermaidConfig } from 'mermaid';
import { lazy, Suspense, useEffect, useId, useState } from 'react';
import { drawApart, svgToDataUrl } from '../../foreign/draw-apart.ts';
import { ExpandButton } from '../blocks/BlockFrame.tsx';
import { CodeBlock } from '../code/CodeBlock.tsx';
import { diagramLook, withReadableLabels } from './diagram-look.ts';
import { FORBIDDEN_IN_LABELS, toSafeDiagram, toSafeDrawing } from './diagram-safety.ts';
import { useMarkdownActions } from '../MarkdownContext.tsx';
import { useIsDark } from '../use-is-dark.ts';

const DiagramOverlay = lazy(() => import('../blocks/DiagramOverlay.tsx'));

/** What was drawn elsewhere is still shown by the window. */
const LONGEST_DRAWING = 1_000_000;

/** Only then a diagram can hold what takes long to draw: the finest dashes make one line as slow as a million. */
const HAS_OWN_STYLE = /\b(?:classDef|style|linkStyle)\b/;

/** A slow one becomes a picture, and none is left of one that takes too long. */
async function tryOut(svg: string): Promise<string | undefined> {
  const { body } = new DOMParser().parseFromString(svg, 'text/html');
  const address = svgToDataUrl(new XMLSerializer().serializeToString(body.firstElementChild!));
  // All that moves are the library's own dashes.
  const shown = await drawApart(address, { mayMove: true });
  return shown === address ? svg : shown && `<img src="${shown}" alt="">`;
}

async function draw(id: string, source: string, isDark: boolean, signal: AbortSignal): Promise<string | undefined> {
  const safeSource = toSafeDiagram(source);
  if (!safeSource) return undefined;
  const { drawDiagram } = await import('./draw-diagram.ts');
  const config: MermaidConfig = {
    startOnLoad: false,
    securityLevel: 'strict',
    htmlLabels: false,
    maxEdges: 200,
    dompurifyConfig: FORBIDDEN_IN_LABELS,
    suppressErrorRendering: true,
    ...diagramLook(isDark),
  };
  const svg = await drawDiagram({ id, source: safeSource, config }, signal);
  if (!svg || svg.length > LONGEST_DRAWING) return undefined;
  const drawn = toSafeDrawing(withReadableLabels(svg));
  return drawn && HAS_OWN_STYLE.test(safeSource) ? tryOut(drawn) : drawn;
}

interface MermaidDiagramProps {
  source: string;
  isIncomplete: boolean;
  canExpand?: boolean;
}

/** Shows the source until the diagram is drawn, and when it can't or must not be drawn. */
export function MermaidDiagram({ source, isIncomplete, canExpand = true }: MermaidDiagramProps) {
  const id = `diagram-${useId().replaceAll(/\W/g, '')}`;
  const isDark = useIsDark();
  const [svg, setSvg] = useState<string>();
  const [isExpanded, setExpanded] = useState(false);
  useEffect(() => {
    if (isIncomplete) return undefined;
    const wanted = new AbortController();
    const { signal } = wanted;
    draw(id, source, isDark, signal).then(
      (drawn) => signal.aborted || setSvg(drawn),
      () => signal.aborted || setSvg(undefined),
    );
    return () => wanted.abort();
  }, [id, source, isDark, isIncomplete]);
  const { isToBeApproved } = useMarkdownActions();
  const code = <CodeBlock code={source} language="mermaid" isIncomplete={isIncomplete} />;
  if (!svg) return code;
  const diagram = (
    <div className="relative">
      <figure
        className="ring-line flex justify-center overflow-x-auto rounded-md p-4 ring-1 ring-inset contain-paint [&>svg]:h-auto [&>svg]:max-w-full"
        // The library cleans what it draws (security level "strict").
        dangerouslySetInnerHTML={{ __html: svg }}
      />
      {canExpand && <ExpandButton className="absolute top-1 right-1" onClick={() => setExpanded(true)} />}
      <Suspense>{isExpanded && <DiagramOverlay svg={svg} onClose={() => setExpanded(false)} />}</Suspense>
    </div>
  );
  // A diagram can leave out words, draw them one over another, or too small to read.
  return isToBeApproved ? (
    <div className="space-y-2">
      {diagram}
      {code}
    </div>
  ) : (
    diagram
  );
}
