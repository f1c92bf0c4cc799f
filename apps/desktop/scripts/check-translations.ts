/**
 * Compares the message tables with the sources and with each other: a key that nobody uses, one that is used and has
 * no text, and a language that lacks a text, a plural form or a placeholder all fail the check, and so does an engine
 * that gives a text other values than it has places for. Where an engine can't load the tables, as in what runs before a
 * page, its texts are found by their wording, so that must still be theirs.
 */
import { globSync, readFileSync } from 'node:fs';
import { join, resolve } from 'node:path';
import { SESSION_TOOL_NAMES } from '../../../packages/session-tools-core/src/tool-defs.ts';
import { SUPPORTED_LANGUAGE_CODES } from '../../../packages/shared/src/i18n/languages.ts';
import { actions } from '../src/renderer/actions/definitions.ts';

type Messages = Record<string, string>;

const root = resolve(import.meta.dirname, '../../..');
const locales = join(root, 'packages/shared/src/i18n/locales');
const ENGINE_TEXT = 'engine.';
/** Worded by the schema library, so a test asks that instead. */
const SCHEMA_TEXT = 'engine.schema.';
/** Followed by the name of a tool. */
const TOOL_TEXT = 'tool.session.';
const PLURAL = /_(zero|one|two|few|many|other)$/;
const KEY_LITERAL = /['"]([a-z][\w-]*(?:\.[\w-]+)+)['"]/gi;
const KEY_TEMPLATE = /`([a-z][\w-]*(?:\.[\w-]+)*\.)\$\{[^`]*`/gi;

const load = (code: string): Messages => JSON.parse(readFileSync(join(locales, `${code}.json`), 'utf8'));
const baseKey = (key: string): string => key.replace(PLURAL, '');

/** The argument texts of all calls of `t`, their inner calls included. */
function* translationCalls(source: string): Generator<string> {
  for (const { index } of source.matchAll(/(?<![\w$])t\(/g)) {
    let depth = 1;
    let end = index + 2;
    for (; end < source.length && depth > 0; end += 1) {
      if (source[end] === '(') depth += 1;
      if (source[end] === ')') depth -= 1;
    }
    yield source.slice(index, end);
  }
}

const SAID = /(?<![\w$])(?:say|engineError|compacted)\(\s*'(engine\.[\w.]+)'\s*(,\s*\{|(?=\)))/g;

/** The names of a record's own fields, which stands in the source up to its closing bracket. */
function fieldNames(record: string): string[] {
  let depth = 0;
  const own = record.replaceAll(/'(?:[^'\\]|\\.)*'/g, "''").replaceAll(/[([{}\])]|[^([{}\])]+/g, (part) => {
    if (/^[)\]}]$/.test(part)) depth -= 1;
    const isOwn = depth === 0;
    if (/^[([{]$/.test(part)) depth += 1;
    return isOwn ? part : '';
  });
  return own.split(',').flatMap((field) => /^\s*(\.{3}|\w+)/.exec(field)?.[1] ?? []);
}

/** Where an engine gives a text other values than it has places for. */
function* misfits(source: string, english: Messages): Generator<string> {
  for (const { index, 0: call, 1: key = '', 2: record } of source.matchAll(SAID)) {
    const start = index + call.length;
    let end = start;
    for (let depth = 1; record && depth > 0 && end < source.length; end += 1) {
      if (source[end] === '{') depth += 1;
      if (source[end] === '}') depth -= 1;
    }
    const given = record ? fieldNames(source.slice(start, end - 1)) : [];
    const places = (english[key]?.match(/\{\{\w+\}\}/g) ?? []).map((place) => place.slice(2, -2));
    const isWhole = given.includes('...') || new Set(places).size === new Set([...places, ...given]).size;
    if (!isWhole || (!given.includes('...') && places.some((place) => !given.includes(place)))) yield key;
  }
}

const FILE_NAME = /\.(md|json|jsonl|tsx?|css|html|svg|png)$/;
const literals = (text: string): string[] =>
  [...text.matchAll(KEY_LITERAL)].map(([, key]) => key ?? '').filter((key) => !FILE_NAME.test(key));

interface Usage {
  /** Any text that reads like a key. */
  mentioned: Set<string>;
  /** Certain to be looked up, each with its file. */
  required: Map<string, string>;
  prefixes: Set<string>;
  /** Of the engines, each with its file. */
  misfits: [key: string, file: string][];
  /** Everything that the sources say, texts over several lines in one piece. */
  wording: string;
}

function readSources(groups: ReadonlySet<string>): Usage {
  const usage: Usage = { mentioned: new Set(), required: new Map(), prefixes: new Set(), misfits: [], wording: '' };
  const files = globSync('{apps,packages}/*/src/**/*.{ts,tsx}', { cwd: root, exclude: ['**/*.test.*'] });
  for (const file of files) {
    const source = readFileSync(join(root, file), 'utf8');
    usage.wording += source.replace(/['`] \+\s*['`]/g, '').replaceAll("\\'", "'");
    for (const [, prefix] of source.matchAll(KEY_TEMPLATE)) usage.prefixes.add(prefix ?? '');
    for (const key of literals(source)) usage.mentioned.add(key);
    for (const key of misfits(source, english)) usage.misfits.push([key, file]);
    const calls = [...translationCalls(source)].flatMap(literals);
    const named = [...source.matchAll(/\w*Key:\s*(['"][^'"]+['"])/g)].flatMap(([, text]) => literals(text ?? ''));
    // Screens keep keys in tables, too; elsewhere a text with dots is as likely a file name.
    const isScreen = file.includes('renderer/') || file.startsWith('packages/ui/');
    const inTables = isScreen ? literals(source).filter((key) => groups.has(key.split('.')[0] ?? '')) : [];
    for (const key of [...calls, ...named, ...inTables]) {
      if (!(key in actions)) usage.required.set(key, file);
    }
  }
  return usage;
}

const placeholders = (text: string): string =>
  [...new Set(text.match(/\{\{\w+\}\}/g))]
    .filter((name) => name !== '{{count}}')
    .toSorted()
    .join(' ');

function* compareLanguage(code: string, messages: Messages, english: Messages): Generator<string> {
  const expected = new Set<string>();
  const forms = new Intl.PluralRules(code).resolvedOptions().pluralCategories;
  for (const key of Object.keys(english)) {
    if (PLURAL.test(key)) for (const form of forms) expected.add(`${baseKey(key)}_${form}`);
    else expected.add(key);
  }
  for (const key of expected) {
    const text = messages[key];
    const model = english[key] ?? english[`${baseKey(key)}_other`] ?? '';
    if (!text?.trim()) yield `${code}: no text for "${key}"`;
    else if (placeholders(text) !== placeholders(model))
      yield `${code}: other placeholders in "${key}" than in English`;
  }
  for (const key of Object.keys(messages))
    if (!expected.has(key)) yield `${code}: "${key}" is not in the English table`;
}

const english = load('en');
const known = new Set(Object.keys(english).flatMap((key) => [key, baseKey(key)]));
const usage = readSources(new Set([...known].map((key) => key.split('.')[0] ?? '')));
/** Values may stand in other places than in the source's own template. */
const isSaid = (text: string): boolean =>
  text
    .split(/\{\{\w+\}\}/)
    .map((part) => part.replace(/^[^\p{L}]+|[^\p{L}]+$/gu, ''))
    .every((part) => usage.wording.includes(part));
const isUsed = (key: string): boolean => {
  if (key.startsWith(TOOL_TEXT)) return SESSION_TOOL_NAMES.has(key.slice(TOOL_TEXT.length));
  return (
    (key.startsWith(ENGINE_TEXT) && isSaid(english[key] ?? '')) ||
    key.startsWith(SCHEMA_TEXT) ||
    usage.mentioned.has(key) ||
    usage.mentioned.has(baseKey(key)) ||
    [...usage.prefixes].some((prefix) => key.startsWith(prefix))
  );
};

const shortcuts = Object.values(actions).flatMap(({ id, category }) => [
  `shortcuts.action.${id}`,
  `shortcuts.category.${category}`,
]);

const problems = [
  ...[...new Set(shortcuts)].filter((key) => !known.has(key)).map((key) => `"${key}" has no text`),
  ...[...usage.required].filter(([key]) => !known.has(key)).map(([key, file]) => `${file}: "${key}" has no text`),
  ...usage.misfits.map(([key, file]) => `${file}: "${key}" has other places than it is given values`),
  ...Object.keys(english)
    .filter((key) => !isUsed(key))
    .map((key) => `en: nobody uses "${key}"`),
  ...SUPPORTED_LANGUAGE_CODES.flatMap((code) => [...compareLanguage(code, load(code), english)]),
];
for (const problem of problems) console.error(problem);
if (problems.length > 0) {
  console.error(`${problems.length} problems in the translations`);
  process.exitCode = 1;
}
