import { attempt } from '@velto/core/attempt';
import { safeJsonParse } from '../../utils/disk/files.ts';
import { getLastSound, noteSlip, noteSound } from '../../utils/disk/last-sound.ts';
import { isRecord } from '../../utils/is-record.ts';
import { findInvalidDenials, patternText, validateRegex } from './permissions-patterns.ts';
import {
  PatternSchema,
  PermissionsConfigSchema,
  type PermissionPattern,
  type PermissionsConfigFile,
} from './permissions-schema.ts';

const DENYING = ['deniedBashPatterns', 'deniedMcpPatterns', 'blockedTools'] as const;

type Denials = Record<(typeof DENYING)[number], PermissionPattern[]>;

const isSound = (entry: unknown): entry is PermissionPattern => {
  const { data } = PatternSchema.safeParse(entry);
  return data !== undefined && validateRegex(patternText(data)) !== undefined;
};

/** As far as they can be understood, whatever else is wrong in the file. */
function readDenials(file: unknown): Denials {
  const listOf = (name: string): PermissionPattern[] => {
    const list = isRecord(file) && file[name];
    return Array.isArray(list) ? list.filter(isSound) : [];
  };
  return Object.fromEntries(DENYING.map((name) => [name, listOf(name)])) as Denials;
}

/** A list under a name that nobody reads is a misspelt one. Whoever comments a file begins the name with a sign. */
export const findMisspeltLists = (file: object): string[] =>
  Object.entries(file)
    .filter(([, value]) => typeof value === 'object' && value !== null)
    .map(([name]) => name)
    .filter((name) => /^[a-z]/i.test(name) && !Object.hasOwn(PermissionsConfigSchema.shape, name));

function hasSlip(file: unknown): boolean {
  const { data } = PermissionsConfigSchema.safeParse(file);
  return !data || findInvalidDenials(data).length > 0 || findMisspeltLists(file as object).length > 0;
}

function addDenials(rules: PermissionsConfigFile, denials: Denials): PermissionsConfigFile {
  const added = DENYING.flatMap((name) => {
    const own = rules[name] ?? [];
    const known = new Set(own.map(patternText));
    const others = denials[name].filter((entry) => !known.has(patternText(entry)));
    return others.length > 0 ? [[name, [...own, ...others]]] : [];
  });
  return { ...rules, ...Object.fromEntries(added) };
}

const parse = (text: string | undefined): unknown => text && attempt(() => safeJsonParse(text));

/**
 * What to go by instead of a file with a slip: all that it denied when it was last sound, and what it can be seen to
 * deny now. Of what is allowed, only `others` hold.
 */
export const rulesInstead = (
  path: string,
  text: string | undefined,
  others: PermissionsConfigFile = {},
): PermissionsConfigFile => [getLastSound(path), parse(text)].map(readDenials).reduce(addDenials, others);

/** Whether one can go by the file. One comma too many must not switch its denials off, so they are remembered. */
export function isSoundFile(path: string, text: string | undefined): boolean {
  const file = parse(text);
  if (hasSlip(file)) {
    noteSlip({ path, spoils: 'rules' });
    return false;
  }
  const denials = readDenials(file);
  noteSound(path, DENYING.some((name) => denials[name].length > 0) ? denials : undefined);
  return true;
}
