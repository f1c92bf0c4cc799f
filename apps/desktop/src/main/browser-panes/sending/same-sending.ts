import { isDeepStrictEqual } from 'node:util';
import { addressOf, readText, type Sending } from './sending.ts';

const TOKEN_NAME = /csrf|xsrf|authenticity|requestverification|viewstate|eventvalidation|nonce/i;
const NUMBER = /^-?\d+([.,]\d+)*$/;
const ID = /^([\da-f]{8}-([\da-f]{4}-){3}[\da-f]{12}|[\da-f]{16,})$/i;
const CODE = /^[\w+/=.-]{20,}$/;

type Compare = (before: unknown, now: unknown, name: string) => boolean;

const isObject = (value: unknown): value is object => typeof value === 'object' && value !== null;
const kindOf = (character: string) => (/\d/.test(character) ? 0 : /[a-z]/.test(character) ? 1 : 2);

/** In a name that a program gives words follow one another; in a random text capitals, digits and letters mix. */
function isRandom(text: string): boolean {
  if (ID.test(text)) return true;
  if (!CODE.test(text)) return false;
  const changes = [...text].filter((character, index) => index > 0 && kindOf(character) !== kindOf(text[index - 1]!));
  return changes.length >= text.length * 0.45;
}

function compareParts(compare: Compare, before: unknown, now: unknown): boolean {
  if (!isObject(before) || !isObject(now) || Array.isArray(before) !== Array.isArray(now)) return false;
  const names = Object.keys(now);
  if (names.length !== Object.keys(before).length) return false;
  return names.every(
    (name) => Object.hasOwn(before, name) && compare(Reflect.get(before, name), Reflect.get(now, name), name),
  );
}

const compareExactly: Compare = (before, now, name) =>
  isDeepStrictEqual(before, now) ||
  (TOKEN_NAME.test(name) && typeof before === 'string' && typeof now === 'string') ||
  compareParts(compareExactly, before, now);

/** The same but for the tokens by which a site knows its own forms. What the user has allowed once is allowed again. */
export const isRepeated = (before: Sending, now: Sending): boolean =>
  now.body !== undefined &&
  before.method === now.method &&
  addressOf(before) === addressOf(now) &&
  compareExactly([before.query, before.body], [now.query, now.body], '');

/** "https://a.test/b?c=1", "/b?c=1" and "/b" are one page. */
function isAddressOf(page: string, text: string): boolean {
  const { origin, pathname, search } = new URL(page);
  return [origin + pathname + search, origin + pathname, pathname + search, pathname].includes(text.replace(/#.*/, ''));
}

/**
 * The same request about something else: another number or id, a text that was typed where there was none, or one of the
 * `pages` that were open in the window, which sites count. Any other word may name another act, as in
 * `{ "method": "delete" }`.
 */
export function isOfSameKind(
  before: Sending,
  now: Sending,
  typed: readonly string[],
  pages: readonly string[] = [],
): boolean {
  const isPage = (text: string) => pages.some((page) => isAddressOf(page, text));
  const compareTexts = (was: string, is: string) =>
    (was === '' && typed.some((text) => text.trim().startsWith(is.trim()))) ||
    ((was === '' || isPage(was)) && isPage(is)) ||
    [NUMBER.test.bind(NUMBER), isRandom].some((isFree) => isFree(was) && isFree(is));
  const compare: Compare = (old, given, name) => {
    if (compareExactly(old, given, name) || compareParts(compare, old, given)) return true;
    if ([old, given].some((value) => isObject(value) || typeof value === 'boolean')) return false;
    const texts = [old, given].map((value) => String(value ?? '')) as [string, string];
    const [before, now] = texts.map(readText);
    return compareTexts(...texts) || compareParts(compare, before, now);
  };
  return (
    now.body !== undefined &&
    before.method === now.method &&
    before.origin === now.origin &&
    compare([before.path, before.query, before.body], [now.path, now.query, now.body], '')
  );
}
