import { MENTIONED_PATH } from '../mentions/index.ts';
import type { AirAnswerParts, AirBlock, AirBlockArtefact, AirGroup } from './types.ts';

export const COMPONENT_ARTEFACT = 'component';
export const PAGE_ARTEFACT = 'page';

const MAX_TITLE_LENGTH = 50;
const MENTION = new RegExp(`\\[(?:skill|source|file|folder|colleague|flow|automation)${MENTIONED_PATH}?\\]`, 'gi');

export const withoutMentions = (prompt = ''): string => prompt.replace(MENTION, ' ');

/** Empty when the prompt has no words of its own. */
export function chatTitleFromPrompt(prompt: string | undefined): string {
  const text = withoutMentions(prompt)
    .replace(/<[^<>]*>/g, ' ')
    .replace(/\s+/g, ' ')
    .trim();
  if (!/[\p{L}\p{N}]/u.test(text) || /^\/[\p{L}\p{N}][\p{L}\p{N}:_-]*$/u.test(text)) return '';
  if (text.length <= MAX_TITLE_LENGTH) return text;
  const start = text.slice(0, MAX_TITLE_LENGTH).replace(/[\uD800-\uDBFF]$/, '');
  return `${start.trimEnd()}…`;
}

export const blockTitle = (block: AirBlock): string => chatTitleFromPrompt(block.prompt) || block.fromTool?.name || '';

export const activeNodeTitle = (group: AirGroup | undefined, block: AirBlock | undefined): string =>
  group?.name?.trim() || (block ? blockTitle(block) : '');

/** By the word after a fence, the language as the script sandbox names it. */
const SCRIPT_LANGUAGES = new Map([
  ['js', 'node'],
  ['javascript', 'node'],
  ['node', 'node'],
  ['py', 'python3'],
  ['python', 'python3'],
  ['python3', 'python3'],
  ['ts', 'bun'],
  ['typescript', 'bun'],
]);
const LABELS = new Map([
  ['node', 'JavaScript'],
  ['python3', 'Python'],
  ['bun', 'TypeScript'],
]);

export const codeLabel = (language: string): string => LABELS.get(language) ?? language;

/** Only fences that are closed again; a longer one may hold shorter ones. */
function fencedBlocks(text: string): { tag: string; source: string }[] {
  const blocks = [];
  let open: { fence: string; tag: string; lines: string[] } | undefined;
  for (const line of text.split(/\r?\n/)) {
    const [, fence, tag = ''] = /^ {0,3}(`{3,}|~{3,})\s*(\S*)/.exec(line) ?? [];
    if (!open) {
      if (fence) open = { fence, tag: tag.toLowerCase(), lines: [] };
    } else if (fence?.startsWith(open.fence) && !tag) {
      blocks.push({ tag: open.tag, source: open.lines.join('\n') });
      open = undefined;
    } else open.lines.push(line);
  }
  return blocks.filter(({ source }) => source.trim());
}

/** The page, component or single script that an answer holds. */
export function readAnswer(text: string): AirAnswerParts {
  const blocks = fencedBlocks(text);
  const page = blocks.find(({ tag }) => tag === 'html');
  if (page) return { artefact: { kind: PAGE_ARTEFACT, source: page.source } };
  const scripts = blocks.flatMap(({ tag, source }) => {
    const language = SCRIPT_LANGUAGES.get(tag);
    return language ? [{ language, source }] : [];
  });
  const component = scripts.find(({ language, source }) => language === 'node' && /\bfunction\s+App\b/.test(source));
  if (component) return { artefact: { kind: COMPONENT_ARTEFACT, source: component.source } };
  return scripts.length === 1 ? { code: scripts[0] } : {};
}

/** The height is the user's, not the answer's: the page that takes the place of the shown one is as high as that. */
export const keepHeight = (next?: AirBlockArtefact, shown?: AirBlockArtefact): AirBlockArtefact | undefined =>
  next && shown?.height ? { ...next, height: shown.height } : next;
