import libraryUrl from 'mermaid/dist/mermaid.min.js?url';
import type { MermaidConfig } from 'mermaid';
import { FrameApart } from '../../foreign/frame-apart.ts';
import { windowFonts } from './window-fonts.ts';

const SCRIPT = `
function prepare({ library, family, faces }) {
  document.body.style.fontFamily = family;
  for (const face of faces) document.fonts.add(new FontFace(face.family, face.bytes, face.descriptors));
  document.head.append(Object.assign(document.createElement('script'), { text: library }));
}
async function answer({ id, source, config }) {
  await document.fonts.ready;
  mermaid.initialize(config);
  return (await mermaid.render(id, source)).svg;
}`;

export interface Drawing {
  id: string;
  source: string;
  config: MermaidConfig;
}

async function loadLibrary() {
  const [library, fonts] = await Promise.all([fetch(libraryUrl).then((answer) => answer.text()), windowFonts()]);
  return { library, ...fonts };
}

const frame = new FrameApart({ script: SCRIPT, policy: "'unsafe-eval'", data: loadLibrary, patienceMs: 15_000 });

/** Nothing for a source that is no diagram, or takes too long. */
export async function drawDiagram(drawing: Drawing, signal: AbortSignal): Promise<string | undefined> {
  const svg = await frame.ask(drawing, { key: drawing.source, signal });
  return typeof svg === 'string' ? svg : undefined;
}
