import { createRequire } from 'node:module';

const require = createRequire(import.meta.url);

/** Loaded at the first call: the application starts without it. */
export const yaml = () => require('yaml') as typeof import('yaml');

export const FRONT_MATTER_BLOCK = /^\uFEFF?---[ \t]*\r?\n([\s\S]*?)\r?\n---[ \t]*(?:\r?\n|$)/;

/** The block's value, undefined without a block, and the text below it. Throws for a block that is no YAML. */
export function splitFrontMatter(text: string): { data: unknown; body: string } {
  const block = FRONT_MATTER_BLOCK.exec(text);
  return block ? { data: yaml().parse(block[1]!), body: text.slice(block[0].length) } : { data: undefined, body: text };
}
