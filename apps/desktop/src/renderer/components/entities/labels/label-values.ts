import type { LabelValueType } from '@velto/shared/labels/types';
import { validateLabelValue } from '@velto/shared/labels/values';

const twoDigits = (value: number): string => String(value).padStart(2, '0');

/** The local day: in UTC an evening would already be tomorrow, or a morning still yesterday. */
export const formatStoredDay = (date: Date): string =>
  `${date.getFullYear()}-${twoDigits(date.getMonth() + 1)}-${twoDigits(date.getDate())}`;

async function readDate(text: string, language: string, now: Date): Promise<string | null> {
  const { de, en, es, ja, uk, zh } = await import('chrono-node');
  const own = { de, es, ja, uk, 'zh-Hans': zh }[language];
  const date = own?.parseDate(text, now, { forwardDate: true }) ?? en.parseDate(text, now, { forwardDate: true });
  return date && formatStoredDay(date);
}

/** The stored form of what was typed; null when it is no value of that type. */
export async function readTypedValue(
  text: string,
  type: LabelValueType,
  language: string,
  now = new Date(),
): Promise<string | null> {
  if (validateLabelValue(text, type)) return text;
  if (type === 'date') return readDate(text, language, now);
  // "1,000" may be a thousand or one, so it is refused.
  const withPoint = text.replace(/,(?=\d{1,2}$)/, '.');
  return validateLabelValue(withPoint, type) ? withPoint : null;
}
