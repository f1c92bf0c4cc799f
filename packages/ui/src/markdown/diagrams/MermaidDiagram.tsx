import type { MermaidConfig } from 'mermaid';
import { lazy, Suspense, useEffect, useId, useState } from 'react';
import { ExpandButton } from '../blocks/BlockFrame.tsx';
import { CodeBlock } from '../code/CodeBlock.tsx';
import { FORBIDDEN_IN_LABELS, isSelfContained, toSafeDiagram, withoutLinks } from './diagram-safety.ts';
import { useIsDark } from '../use-is-dark.ts';

const DiagramOverlay = lazy(() => import('../blocks/DiagramOverlay.tsx'));

/** What was drawn elsewhere is still shown by the window. */
const LONGEST_DRAWING = 1_000_000;

/** The library computes with colours, so it can't read the page's properties. */
const COLORS = {
  light: {
    background: '#ffffff',
    primaryColor: '#f3f3f5',
    primaryBorderColor: '#c9cacf',
    primaryTextColor: '#1c1d22',
    secondaryColor: '#ece6fb',
    tertiaryColor: '#fafafb',
    lineColor: '#7b7d86',
    noteBkgColor: '#fdf3e1',
    noteBorderColor: '#e8cf9f',
  },
  dark: {
    background: '#1b1c21',
    primaryColor: '#2b2c33',
    primaryBorderColor: '#4a4c55',
    primaryTextColor: '#e9eaee',
    secondaryColor: '#3a3352',
    tertiaryColor: '#222329',
    lineColor: '#8d8f99',
    noteBkgColor: '#3a3222',
    noteBorderColor: '#5c4d2d',
  },
};

async function draw(id: string, source: string, isDark: boolean, signal: AbortSignal): Promise<string | undefined> {
  const safeSource = toSafeDiagram(source);
  if (!safeSource) return undefined;
  const { drawDiagram } = await import('./drawing-queue.ts');
  const config: MermaidConfig = {
    startOnLoad: false,
    securityLevel: 'strict',
    htmlLabels: false,
    maxEdges: 200,
    dompurifyConfig: FORBIDDEN_IN_LABELS,
    suppressErrorRendering: true,
    theme: 'base',
    themeVariables: { darkMode: isDark, fontSize: '14px', ...COLORS[isDark ? 'dark' : 'light'] },
    fontFamily: 'inherit',
  };
  const svg = await drawDiagram({ id, source: safeSource, config }, signal);
  return svg && svg.length <= LONGEST_DRAWING && isSelfContained(svg) ? withoutLinks(svg) : undefined;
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
  if (!svg) return <CodeBlock code={source} language="mermaid" isIncomplete={isIncomplete} />;
  return (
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
}
