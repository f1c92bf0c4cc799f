import { defaultRehypePlugins } from 'streamdown/core';
import { setDirections } from './direction.ts';
import { partLongParagraphs } from './long-paragraphs.ts';
import { giveCellsRoom } from './roomy-cells.ts';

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
