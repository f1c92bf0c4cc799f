/*
 * Checks an unknown value as a resource bundle and returns every problem found, not just the
 * first. Control runs from the top-level fields through a table of sections to the check for each
 * kind of entry, then to its files, and last to the size of the whole. The steps share one
 * `errors` array, and the bundle is valid when it stays empty. Messages carry a prefix such as
 * `skills[0].files[2]` to tell the place.
 */
import { isPathSegment } from '@velto/core/path-segment';
import { VALID_EVENTS } from '../automations/constants.ts';
import { MAX_BUNDLE_SIZE_BYTES, validateBundleFile } from '../sessions/bundles/bundle-files.ts';
import type { BundleFile } from '../sessions/bundles/bundle-types.ts';
import { isBuiltinSource } from '../sources/storage.ts';
import { isRecord } from '../utils/is-record.ts';
import { measureBundle } from './measure-bundle.ts';
import type { ResourceBundle } from './types.ts';

interface BundleCheck {
  valid: boolean;
  errors: string[];
}

type Fields = Record<string, unknown>;
/**
 * Runs only after the entry's key has passed `isKey`. Problems are pushed to `errors`, nothing is
 * returned.
 */
type CheckEntry = (entry: Fields, prefix: string, errors: string[]) => void;

interface Section {
  /** The field that tells entries apart. */
  key: 'slug' | 'id';
  isKey: (value: unknown) => boolean;
  check: CheckEntry;
}

/**
 * The mapped type makes the compiler demand a row here for a section newly added to
 * `ResourceBundle`. Slugs must be path segments, whereas an automation's id may be any text that
 * isn't empty.
 */
const SECTIONS: Record<keyof ResourceBundle['resources'], Section> = {
  sources: { key: 'slug', isKey: isPathSegment, check: checkSource },
  skills: { key: 'slug', isKey: isPathSegment, check: checkSkill },
  automations: { key: 'id', isKey: isText, check: checkAutomation },
};

/** Collects everything that is wrong, so that a bundle is refused before anything of it is written. */
export function validateResourceBundle(value: unknown): BundleCheck {
  if (!isRecord(value)) return { valid: false, errors: ['Bundle is not an object'] };
  const errors: string[] = [];
  if (value.version !== 1) errors.push(`Unsupported bundle version: ${String(value.version)}`);
  if (typeof value.exportedAt !== 'number') errors.push('Missing or invalid exportedAt');
  // Without this object there are no sections to look at, so the check ends here but keeps the
  // errors found so far.
  if (!isRecord(value.resources)) return { valid: false, errors: [...errors, 'Missing or invalid resources'] };
  for (const [name, section] of Object.entries(SECTIONS)) checkSection(value.resources[name], name, section, errors);
  checkSize(value, errors);
  return { valid: errors.length === 0, errors };
}

/**
 * An absent section is fine, but null is not: it gets the "must be an array" error.
 */
function checkSection(entries: unknown, name: string, { key, isKey, check }: Section, errors: string[]): void {
  if (entries === undefined) return;
  if (!Array.isArray(entries)) {
    errors.push(`resources.${name} must be an array`);
    return;
  }
  const seen = new Set<unknown>();
  entries.forEach((entry: unknown, index) => {
    const prefix = `${name}[${index}]`;
    // `push` returns a number that `forEach` ignores; the `return` only ends the work on this
    // entry, and the next one is still checked.
    if (!isRecord(entry)) return errors.push(`${prefix}: not an object`);
    const identity = entry[key];
    if (!isKey(identity)) return errors.push(`${prefix}: missing or invalid ${key}`);
    // A repeated key doesn't end the check of its entry. Slugs a, b, a give "sources[2]: duplicate
    // slug 'a'" along with whatever else is wrong there.
    if (seen.has(identity)) errors.push(`${prefix}: duplicate ${key} '${String(identity)}'`);
    seen.add(identity);
    return check(entry, prefix, errors);
  });
}

function checkSource({ slug, config, files }: Fields, prefix: string, errors: string[]): void {
  if (isBuiltinSource(slug as string)) errors.push(`${prefix}: '${String(slug)}' is a reserved builtin source slug`);
  // A config without a slug of its own passes; only a differing string is refused.
  if (!isRecord(config)) errors.push(`${prefix}: missing or invalid config`);
  else if (typeof config.slug === 'string' && config.slug !== slug) {
    errors.push(`${prefix}: config.slug '${config.slug}' does not match entry slug '${String(slug)}'`);
  }
  checkFiles(files, prefix, errors);
}

function checkSkill({ files }: Fields, prefix: string, errors: string[]): void {
  // The path must match exactly, so neither `docs/SKILL.md` nor `skill.md` counts. When `files` is
  // no array, `checkFiles` alone reports it.
  const hasSkillFile = Array.isArray(files) && files.some((file) => isRecord(file) && file.relativePath === 'SKILL.md');
  if (Array.isArray(files) && !hasSkillFile) errors.push(`${prefix}: missing SKILL.md`);
  checkFiles(files, prefix, errors);
}

function checkAutomation({ event, matcher }: Fields, prefix: string, errors: string[]): void {
  if (!isText(event)) errors.push(`${prefix}: missing or invalid event`);
  else if (!VALID_EVENTS.includes(event)) errors.push(`${prefix}: unknown event type '${event}'`);
  if (!isRecord(matcher)) errors.push(`${prefix}: missing or invalid matcher`);
  else if (!Array.isArray(matcher.actions) || matcher.actions.length === 0) {
    errors.push(`${prefix}: matcher must have at least one action`);
  }
}

function checkFiles(files: unknown, prefix: string, errors: string[]): void {
  if (!Array.isArray(files)) {
    errors.push(`${prefix}: files must be an array`);
    return;
  }
  const seen = new Set<unknown>();
  files.forEach((file: unknown, index) => {
    const place = `${prefix}.files[${index}]`;
    if (!isRecord(file)) return errors.push(`${place}: not an object`);
    const { relativePath } = file;
    if (seen.has(relativePath)) errors.push(`${place}: duplicate path '${String(relativePath)}'`);
    seen.add(relativePath);
    // The cast claims more than is known here, but `validateBundleFile` tests the type of each
    // field it reads.
    const problem = validateBundleFile(file as unknown as BundleFile);
    return problem && errors.push(`${place}: ${problem}`);
  });
}

/**
 * The base64 text is what counts, a third more than the raw bytes: 75 MiB of files already fill
 * the 100 MiB. `JSON.stringify` throws on a cycle or a BigInt, which becomes an error in the list.
 */
function checkSize(bundle: Fields, errors: string[]): void {
  try {
    const size = measureBundle(bundle);
    if (size > MAX_BUNDLE_SIZE_BYTES) errors.push(`Bundle size ${size} exceeds max ${MAX_BUNDLE_SIZE_BYTES}`);
  } catch {
    errors.push('Bundle is not serializable');
  }
}

function isText(value: unknown): value is string {
  return typeof value === 'string' && value !== '';
}
