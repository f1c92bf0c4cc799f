/*
 * Draws a Mermaid source as SVG, asynchronously and only once its fence is complete. The effect
 * starts the drawing and puts the result into state; as long as that state is empty, the source is
 * shown as code.
 */
import { useEffect, useId, useState } from 'react';
import { CodeBlock } from './CodeBlock.tsx';

const isDarkDocument = () => document.documentElement.classList.contains('dark');

async function draw(id: string, source: string): Promise<string> {
  // Imported on demand, so the library is loaded only when a diagram has to be drawn.
  const { mermaid } = await import('@streamdown/mermaid');
  const { svg } = await mermaid
    .getMermaid({
      securityLevel: 'strict',
      suppressErrorRendering: true,
      theme: isDarkDocument() ? 'dark' : 'neutral',
      fontFamily: 'inherit',
    })
    .render(id, source);
  return svg;
}

/** Shows the source until the diagram is drawn, and when it can't be drawn. */
export function MermaidDiagram({ source, isIncomplete }: { source: string; isIncomplete: boolean }) {
  // React's ids contain punctuation that is not valid everywhere an id is used: ":r1:" becomes
  // "diagram-r1".
  const id = `diagram-${useId().replaceAll(/\W/g, '')}`;
  const [svg, setSvg] = useState<string>();
  useEffect(() => {
    if (isIncomplete) return undefined;
    // Drawings may finish out of order. The cleanup marks the old one, so a late result can't
    // replace that of a newer source.
    let isCurrent = true;
    draw(id, source).then(
      (drawn) => isCurrent && setSvg(drawn),
      () => isCurrent && setSvg(undefined),
    );
    return () => {
      isCurrent = false;
    };
  }, [id, source, isIncomplete]);
  if (!svg) return <CodeBlock code={source} language="mermaid" isIncomplete={isIncomplete} />;
  return (
    <figure
      className="ring-line flex justify-center overflow-x-auto rounded-md p-4 ring-1 ring-inset [&>svg]:h-auto [&>svg]:max-w-full"
      // The library cleans what it draws (security level "strict").
      dangerouslySetInnerHTML={{ __html: svg }}
    />
  );
}
