import { attempt } from '@velto/core/attempt';
import { safeJsonParse } from '../utils/disk/files.ts';
import type { SourceGuide } from './types.ts';

const SECTION = /^## (Scope|Guidelines|Context|API Notes|Cache)\n([\s\S]*?)(?=\n## |(?![\s\S]))/gim;
const JSON_BLOCK = /```json\n([\s\S]*?)\n```/;

const FIELDS: Readonly<Record<string, 'scope' | 'guidelines' | 'context' | 'apiNotes'>> = {
  scope: 'scope',
  guidelines: 'guidelines',
  context: 'context',
  'api notes': 'apiNotes',
};

/** As git writes them on Windows. */
const withoutReturns = (text: string) => text.replaceAll('\r\n', '\n');

/** Reads the known sections; a later one of the same name replaces an earlier. */
export function parseGuideMarkdown(raw: string): SourceGuide {
  const guide: SourceGuide = { raw };
  for (const [, heading = '', text = ''] of withoutReturns(raw).matchAll(SECTION)) {
    const field = FIELDS[heading.toLowerCase()];
    if (field) guide[field] = text.trim();
    else Object.assign(guide, readCache(text));
  }
  return guide;
}

function readCache(section: string): Pick<SourceGuide, 'cache'> {
  const block = JSON_BLOCK.exec(section)?.[1];
  return attempt(() => (block === undefined ? {} : { cache: safeJsonParse(block) }), {});
}

const LINE_AFTER_TITLE = /^#[^\n]+\n+([^#\n][^\n]*)/;
const MAX_TAGLINE_LENGTH = 100;

/** The line after the title, else the first of the scope. Lines in brackets are placeholders. */
export function extractTagline(guide: SourceGuide | null | undefined): string | null {
  if (!guide?.raw) return null;
  const lines = [LINE_AFTER_TITLE.exec(withoutReturns(guide.raw))?.[1], guide.scope?.split('\n')[0]];
  const tagline = lines.map((line) => line?.trim()).find((line) => line && !/^(##|\()/.test(line));
  return tagline?.slice(0, MAX_TAGLINE_LENGTH) ?? null;
}

export const starterGuide = (name: string): SourceGuide => ({
  raw: `# ${name}\n\n## Guidelines\n\n(Add usage guidelines here)\n\n## Context\n\n(Add context about this source)\n`,
});
