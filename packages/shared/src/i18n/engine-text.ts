import type { Said, TextValue } from '@velto/core/said';
import { isRecord } from '../utils/is-record.ts';
import { i18n } from './instance.ts';
import { plainKeyOf } from './plain-keys.ts';
import { SEPARATOR } from './say.ts';
import { translateStoredText } from './stored-text.ts';
import { translateSystemError } from './system-error.ts';

/** Another program may have written it, or a newer server have sent a key that this window doesn't know. */
function sourceOf(text: string, said: Said | undefined) {
  const source: unknown = said && i18n.isInitialized && Object.hasOwn(said, text) ? said[text] : undefined;
  if (!isRecord(source) || typeof source.key !== 'string' || !i18n.exists(source.key)) return undefined;
  return { key: source.key, values: isRecord(source.values) ? (source.values as Record<string, TextValue>) : {} };
}

function translate(text: string, said: Said | undefined): string | undefined {
  const source = sourceOf(text, said);
  if (!source) return undefined;
  const translateValue = (name: string, value: TextValue): string => {
    if (typeof value === 'object') return value.map((one) => translateValue(name, one)).join(SEPARATOR);
    const part = String(value);
    // A part is shorter than the whole. One that claims to hold itself would never come to an end.
    const told = part.length < text.length && translate(part, said);
    if (told) return told;
    // The connection's failures come as words alone. A name that reads like one stays as it is.
    return name === 'reason' ? translateStoredText(part) : (translateSystemError(part) ?? part);
  };
  const values = Object.entries(source.values).map(([name, value]) => [name, translateValue(name, value)]);
  return String(i18n.t(plainKeyOf(source.key), Object.fromEntries(values)));
}

/**
 * What an engine said, in the user's language. Beside its English words, which files keep and other programs read, a
 * record tells what they were made from.
 */
export const translateEngineText = (text: string, said?: Said): string =>
  translate(text, said) ?? translateStoredText(text);

interface Failure {
  said?: Said;
}

/** The reason of a failed call, for the user. It can be what was thrown, or the answer that says so in its `error`. */
export function describeFailure(failure: unknown, said = (failure as Failure | null)?.said): string | undefined {
  if (isRecord(failure) && !(failure instanceof Error)) {
    return describeFailure(failure.error, typeof failure.error === 'string' ? said : undefined);
  }
  const text = failure instanceof Error ? failure.message : failure;
  return typeof text === 'string' && text.trim() ? translateEngineText(text, said) : undefined;
}
