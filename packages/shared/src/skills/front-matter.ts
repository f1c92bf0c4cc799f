import { FRONT_MATTER_BLOCK, splitFrontMatter, yaml } from '@velto/session-tools-core/front-matter';
import { isRecord } from '../utils/is-record.ts';

export { splitFrontMatter };

interface FrontMatter {
  data: Record<string, unknown>;
  body: string;
}

/** The YAML block between two lines of "---" at the top of a text; undefined when there is none that can be read. */
export function parseFrontMatter(text: string): FrontMatter | undefined {
  try {
    const { data, body } = splitFrontMatter(text);
    return isRecord(data) ? { data, body } : undefined;
  } catch {
    return undefined;
  }
}

export function formatFrontMatter(data: object, body: string): string {
  return `---\n${yaml().stringify(data, { lineWidth: 0 })}---\n${body}`;
}

/** Sets one key; everything else, comments included, stays as its author wrote it. */
export function setFrontMatterField(text: string, key: string, value: unknown): string {
  const block = FRONT_MATTER_BLOCK.exec(text);
  if (!block) throw new Error('The text has no header block');
  const document = yaml().parseDocument(block[1]!);
  if (document.errors.length > 0) throw document.errors[0]!;
  document.set(key, value);
  return `---\n${document.toString({ lineWidth: 0 })}---\n${text.slice(block[0].length)}`;
}
