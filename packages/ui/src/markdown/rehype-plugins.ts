import type { Element, Root } from 'hast';
import { defaultRehypePlugins } from 'streamdown/core';
import { setDirections } from './direction.ts';
import { partLongParagraphs, textOf } from './long-paragraphs.ts';

const SHORT_TEXT = 40;
const LONGEST_LABEL = 10;

function classFor(text: string): string[] | undefined {
  if (text.length > SHORT_TEXT) return ['min-w-[10em]'];
  return text.length <= LONGEST_LABEL ? ['break-keep'] : undefined;
}

/**
 * A browser keeps only words whole: in a table that is too wide for its place, and has to be scrolled anyway, it would
 * set every text with one word to a line, and a label in Chinese or Japanese with one letter. With much more room,
 * tables of four columns would have to be scrolled too.
 */
function makeRoom(parent: Root | Element): void {
  for (const child of parent.children) {
    if (child.type !== 'element') continue;
    if (child.tagName === 'td') child.properties.className = classFor(textOf(child));
    else makeRoom(child);
  }
}

/** A plugin by which the texts in wide tables stay readable. */
const giveCellsRoom = () => makeRoom;

interface Schema {
  tagNames: string[];
  protocols: Record<string, string[]>;
}
type Plugin = (this: unknown, options?: unknown) => undefined;

const [sanitize, schema] = defaultRehypePlugins.sanitize as unknown as [Plugin, Schema];

const DRIVES = 'abcdefghijklmnopqrstuvwxyzABCDEFGHIJKLMNOPQRSTUVWXYZ';

const SCHEMA: Schema = {
  ...schema,
  // A `source` would load in the place of its image, from wherever it likes.
  tagNames: schema.tagNames.filter((name) => name !== 'source' && name !== 'picture'),
  // `Link` judges targets: to this list "README.md:3" and "C:/notes.md" are unknown protocols.
  protocols: { ...schema.protocols, href: [], src: [...schema.protocols.src!, 'file', ...DRIVES] },
};

/**
 * The library writes the options of its plugins out as text for every paragraph, to find a processor that it has
 * made before. A plugin that holds its options is found by itself.
 */
function sanitizeWithSchema(this: unknown) {
  return sanitize.call(this, SCHEMA);
}

/** Without the library's hardening, which takes the path of a file for an address of the page. */
export const REHYPE_PLUGINS = [
  ...Object.entries(defaultRehypePlugins)
    .filter(([name]) => name !== 'harden')
    .map(([name, plugin]) => (name === 'sanitize' ? sanitizeWithSchema : plugin)),
  partLongParagraphs,
  setDirections,
  giveCellsRoom,
];
