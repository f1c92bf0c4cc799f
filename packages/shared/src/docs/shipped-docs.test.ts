/*
 * Holds the Markdown guides of the desktop application against the code that they describe. The
 * folder is listed once at loading, and the tests then read the pages by name: the pages have to
 * be those that prompts cite, their example files have to pass the real validators, and their
 * links and tool names have to lead to something.
 */
import { readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { SESSION_TOOL_DEFS } from '@velto/session-tools-core/tool-table';
import { expect, it } from 'vitest';
import { validateConfigFileContent } from '../config/validators/all.ts';
import { detectAppConfigFileType, detectConfigFileType } from '../config/validators/detection.ts';
import { validateThemeContent, validateThemeOverrideContent } from '../config/validators/themes.ts';
import { CONFIG_DIR } from '../utils/paths.ts';
import { DOC_REFS } from './refs.ts';

const FOLDER = join(import.meta.dirname, '../../../../apps/desktop/resources/docs');
const names = readdirSync(FOLDER);
const read = (name: string) => readFileSync(join(FOLDER, name), 'utf8');

it('has every page that prompts send agents to', () => {
  // The filter drops `appRoot` and `docsDir`, which name folders. Sets are compared because three
  // keys cite automations.md, and their equality also fails on a page that no key cites.
  const cited = Object.values(DOC_REFS).filter((path) => path.endsWith('.md'));
  expect(new Set(cited.map((path) => path.slice(DOC_REFS.docsDir.length)))).toEqual(new Set(names));
});

function check(file: string, text: string) {
  if (file === 'theme.json') return validateThemeOverrideContent(text);
  if (file.startsWith('themes/')) return validateThemeContent(text);
  const detection = detectConfigFileType(`/w/${file}`, '/w') ?? detectAppConfigFileType(join(CONFIG_DIR, file));
  // A mistyped file name in a guide has to fail here, or its example would go unchecked.
  if (!detection) throw new Error(`No such file: ${file}`);
  return validateConfigFileContent(detection, text);
}

/** A block whose first line names a file shows that file. */
const EXAMPLE = /^```(?:json|markdown) (\S+)\n([\s\S]*?)\n```$/gm;

it.each(names)('%s shows files that the application accepts', (name) => {
  for (const [, file = '', text = ''] of read(name).matchAll(EXAMPLE)) {
    expect(check(file, text), file).toMatchObject({ valid: true, errors: [] });
  }
});

it('leads nowhere into the void', () => {
  // Builds anchors as links write them: "## Tool icons" gives "tool-icons". Punctuation stays in,
  // so a heading with a comma can't be linked to.
  const headings = (name: string) =>
    [...read(name).matchAll(/^#+ (.+)$/gm)].map(([, text = '']) => text.toLowerCase().replaceAll(' ', '-'));
  for (const name of names) {
    for (const [, page = '', anchor] of read(name).matchAll(/\]\(([\w-]+\.md)(?:#([\w-]+))?\)/g)) {
      expect(names).toContain(page);
      if (anchor) expect(headings(page), `${name} → ${page}`).toContain(anchor);
    }
  }
});

it('names only tools that exist', () => {
  const tools = SESSION_TOOL_DEFS.map(({ name }) => name);
  // Words in backquotes that look like tool names but are fields. Another such word in a guide
  // fails the test until it is listed here.
  const fields = new Set(['key_points', 'word_count', 'not_value', 'delete_list']);
  const named = names.flatMap((name) =>
    [...read(name).matchAll(/`([a-z]+(?:_[a-z]+)+)`/g)].map(([, word = '']) => word),
  );
  expect(tools).toEqual(expect.arrayContaining(named.filter((word) => !fields.has(word))));
});
