import { safeJsonParse } from '../utils/files.ts';
import type { SourceGuide } from './types.ts';

const SECTION = /^## (Scope|Guidelines|Context|API Notes|Cache)\n([\s\S]*?)(?=\n## |(?![\s\S]))/gim;
const JSON_BLOCK = /```json\n([\s\S]*?)\n```/;

const FIELDS: Readonly<Record<string, 'scope' | 'guidelines' | 'context' | 'apiNotes'>> = {
  scope: 'scope',
  guidelines: 'guidelines',
  context: 'context',
  'api notes': 'apiNotes',
};

/** Reads the known sections; a later one of the same name replaces an earlier. */
export function parseGuideMarkdown(raw: string): SourceGuide {
  const guide: SourceGuide = { raw };
  for (const [, heading = '', text = ''] of raw.matchAll(SECTION)) {
    const field = FIELDS[heading.toLowerCase()];
    if (field) guide[field] = text.trim();
    else Object.assign(guide, readCache(text));
  }
  return guide;
}

function readCache(section: string): Pick<SourceGuide, 'cache'> {
  const block = JSON_BLOCK.exec(section)?.[1];
  try {
    return block === undefined ? {} : { cache: safeJsonParse(block) };
  } catch {
    return {};
  }
}
