/*
 * Turns the source of a diagram into SVG text with the library running in a separate frame.
 * `loadLibrary` fetches the library's code and the bytes of the window's fonts out here, and gives
 * both to the frame's script as data. `prepare` puts them into the frame's document. `answer` then
 * handles a drawing, and its result comes back through `drawDiagram`.
 */
import libraryUrl from 'mermaid/dist/mermaid.min.js?url';
import type { MermaidConfig } from 'mermaid';
import { FrameApart } from '../../foreign/frame-apart.ts';

async function readFace({ style, parentStyleSheet }: CSSFontFaceRule) {
  // A relative path counts from the style sheet that holds the rule: "../fonts/a.woff2" in
  // "/assets/main.css" is "/fonts/a.woff2". An inline sheet has no address, so the page's own
  // stands in.
  const [, path = ''] = /url\("?([^")]+)/.exec(style.getPropertyValue('src')) ?? [];
  const answer = await fetch(new URL(path, parentStyleSheet?.href ?? location.href));
  // A descriptor that the rule leaves out reads as an empty string, which `FontFace` would reject;
  // undefined leaves its default.
  const descriptors = {
    style: style.getPropertyValue('font-style') || undefined,
    weight: style.getPropertyValue('font-weight') || undefined,
    unicodeRange: style.getPropertyValue('unicode-range') || undefined,
  };
  return { family: familyOf(style), bytes: await answer.arrayBuffer(), descriptors };
}

const familyOf = (style: CSSFontFaceRule['style']) => style.getPropertyValue('font-family').replaceAll('"', '');

/** Megabytes, for a few letters that all are as wide as high. */
const isEmoji = (family: string) => family.endsWith('Emoji');

/** The window's type, for a frame that can load nothing and has to measure texts as the window will draw them. */
async function windowFonts() {
  const family = getComputedStyle(document.body).fontFamily;
  const rules = [...document.styleSheets]
    .flatMap((sheet) => [...sheet.cssRules])
    .filter((rule) => rule instanceof CSSFontFaceRule)
    .filter(({ style }) => family.includes(familyOf(style)) && !isEmoji(familyOf(style)));
  return { family, faces: await Promise.all(rules.map(readFace)) };
}

/**
 * An inline script runs as soon as it is appended, so `mermaid` exists once `prepare` returns. The
 * config comes with each drawing and is set before its render.
 */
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
