import { STYLE_THAT_LOADS } from '../../foreign/remote-host.ts';

// What the library draws goes into the live page, so whatever could load must be gone before it sees the source.

const FRONT_MATTER = /^\s*---[^\S\n]*\n([^]*?)\n[^\S\n]*---[^\S\n]*\n/;
const DIRECTIVE = /%%\{[^]*?\}%%/g;
const SETTINGS_LEFT = /^\s*---|%%\s*\{/;
/** A printable character written as a number, as CSS, JSON and YAML allow: its only use is to disguise a word. */
const DISGUISED = /\\[xu]?0*[2-7][\da-f]/i;

function namesSomethingToLoad(source: string): boolean {
  if (DISGUISED.test(source)) return true;
  const text = source.replaceAll(/\\(\n\s*)?/g, '');
  const hasImageShape = text.includes('@{') && /\bimg\b/.test(text);
  const hasActorIcon = /\bproperties\b/i.test(text) && /"icon"/.test(text);
  return hasImageShape || hasActorIcon || STYLE_THAT_LOADS.test(text);
}

const MOST = { characters: 20_000, statements: 300, joins: 20 };
/** In a diagram of blocks, each of so many spaces or columns becomes a shape. */
const MANY_BLOCKS = /^\s*block[^]*(?::|columns)\s*\d{3}/;

/** Not worth the wait, and the diagrams after it would wait too. "a & b --> c & d" joins each with each. */
const isTooLarge = (source: string): boolean =>
  (source.match(/[^\s;][^\n;]*/g)?.length ?? 0) > MOST.statements ||
  (source.match(/&/g)?.length ?? 0) > MOST.joins + source.length / 50 ||
  MANY_BLOCKS.test(source.replaceAll(/^[ \t]*%%.*/gm, ''));

/** The diagram without settings of its own, or nothing when drawing it could load something or take too long. */
export function toSafeDiagram(source: string): string | undefined {
  if (source.length > MOST.characters) return undefined;
  const text = source.replaceAll(/\r\n?/g, '\n');
  const body = text.replace(FRONT_MATTER, '').replaceAll(DIRECTIVE, '');
  if (SETTINGS_LEFT.test(body) || namesSomethingToLoad(body) || isTooLarge(body)) return undefined;
  const title = /^title:[^\S\n]*(?!\s)["']?([^"\n\\%]*?)["']?$/m.exec(FRONT_MATTER.exec(text)?.[1] ?? '')?.[1];
  return title ? `---\ntitle: "${title}"\n---\n${body}` : body;
}

/** Formulas and some kinds of diagram use HTML even when labels may not. */
export const FORBIDDEN_IN_LABELS = {
  FORBID_TAGS: 'style svg img picture video audio form input button select textarea dialog'.split(' '),
  FORBID_ATTR: ['style', 'class', 'src', 'srcset', 'href', 'background', 'poster'],
};

const hasStyleThatLoads = (text: string): boolean =>
  DISGUISED.test(text) || STYLE_THAT_LOADS.test(text.replaceAll('\\', ''));

/**
 * Of anything but a link, which leads somewhere only with a click and is gone by now. After a space, a "srcset" that
 * begins with data can name another machine.
 */
const isAddress = ({ name, value }: Attr): boolean =>
  /^(?:xlink:)?href$|^src|^(?:background|poster)$/.test(name) && !/^(?:#|data:\S*$)/.test(value);

function isSelfContained(svg: string): boolean {
  const inert = document.createElement('template');
  inert.innerHTML = svg;
  return [...inert.content.querySelectorAll('*')].every((element) => {
    const attributes = [...element.attributes];
    const isLoading = attributes.some((attribute) => isAddress(attribute) || hasStyleThatLoads(attribute.value));
    return !isLoading && !(element.localName === 'style' && hasStyleThatLoads(element.textContent));
  });
}

/** One that never ends reaches to the end; to look for its end from each beginning would take minutes. */
const COMMENT = /\/\*[^]*?(?:\*\/|$)/g;
const EFFECT = /(?<![\w-])(?:-webkit-)?(?:filter|backdrop-filter|mix-blend-mode|will-change|mask[\w-]*)\s*:[^;}]*/gi;
const withoutEffects = (style: string) => style.replaceAll(COMMENT, '').replaceAll(EFFECT, '');

/**
 * A shape shows no address, and a click on it would pass by the checks that a link in the text gets. Its class can hold
 * any style: a hundred shapes with a blur of their own take the browser a second for each frame of the window.
 */
function withoutLinksAndEffects(svg: string): string {
  const inert = document.createElement('template');
  inert.innerHTML = svg;
  for (const link of inert.content.querySelectorAll('a')) {
    link.removeAttribute('href');
    link.removeAttribute('xlink:href');
  }
  for (const element of inert.content.querySelectorAll('[style]')) {
    // A browser passes a backslash over: "f\ilter" is a filter, too.
    element.setAttribute('style', withoutEffects(element.getAttribute('style')!.replaceAll('\\', '')));
  }
  for (const sheet of inert.content.querySelectorAll('style')) sheet.textContent = withoutEffects(sheet.textContent);
  return inert.innerHTML;
}

/**
 * A second look, at the result: entities in the source have become characters by now. What is taken out goes first: an
 * address with a comment in its "url" would load only once that is gone.
 */
export function toSafeDrawing(svg: string): string | undefined {
  const drawing = withoutLinksAndEffects(svg);
  return isSelfContained(drawing) ? drawing : undefined;
}
