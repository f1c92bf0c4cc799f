import { attempt } from '@velto/core/attempt';
import { SSF, type CellObject } from '@e965/xlsx';

const ELAPSED = /\[(h+|m+|s+)\]/i;
const DAY_MS = 86_400_000;
/** What a day is counted from, in Excel and in what old Macs wrote. */
const EPOCHS = { 1900: Date.UTC(1899, 11, 30), 1904: Date.UTC(1904, 0, 1) };

/** A moment is a number of days, and too coarse a one for its seconds to be exact. */
function dateText(days: number, epoch: number): string {
  // Excel counts a 29 February 1900, which never was.
  const isBeforeIt = epoch === EPOCHS[1900] && days >= 1 && days < 60;
  const date = new Date(epoch + Math.round(((isBeforeIt ? days + 1 : days) * DAY_MS) / 1000) * 1000);
  if (Number.isNaN(date.getTime())) return String(days);
  const [day = '', time = ''] = date.toISOString().slice(0, 19).split('T');
  const shortTime = time.replace(/:00$/, '');
  if (days >= 0 && days < 1) return shortTime;
  return time === '00:00:00' ? day : `${day} ${shortTime}`;
}

/** What the library calls an author without a name. */
const NOBODY = 'sheetjsghost';

/** All digits that the program itself keeps, and none that only binary fractions have. */
const numberText = (value: number) => (Number.isInteger(value) ? String(value) : String(Number(value.toPrecision(15))));

/** 1234567 can be shown as 1.2M. Others write a dot between thousands: 1.234 is no scaled 1234. */
const isScaled = (digits: string, whole: number) =>
  Math.abs(whole) >= 1 &&
  Math.abs(Number(digits)) < Math.abs(whole) / 400 &&
  Number(digits.replace('.', '')) !== Math.round(whole);

/** The library takes a mere language, such as "[$-401]", for dollars, and shows no negative duration. */
function showNumber(value: number, format: string, date1904: boolean): string {
  const plain = format.replaceAll(/\[\$-[^\]]*\]/g, '');
  const isNegativeTime = value < 0 && ELAPSED.test(format);
  return (isNegativeTime ? '-' : '') + SSF.format(plain, isNegativeTime ? -value : value, { date1904 });
}

/** The number as the sheet shows it, unless it is shortened there: a barcode as 4.00638E+12, a weight as "12.3 kg". */
export function shownNumber(value: number, shown: string): string {
  const text = shown.replaceAll(/(?<=\d),(?=\d{3})/g, '').trim();
  const digits = /-?\d+(\.\d+)?(E[+-]?\d+)?/i.exec(text)?.[0];
  // Some formats have words for numbers, such as yes and no.
  if (!digits) return /^\p{L}/u.test(text) ? text : numberText(value);
  const isPercent = text.includes('%');
  const whole = numberText(isPercent ? value * 100 : value);
  const isNegative = value < 0 && !digits.startsWith('-');
  if (Number(digits) === Number(whole) && !isNegative) return text;
  // Fractions, and negative numbers in brackets or with a sign apart, have no single place for their digits.
  const rest = text.replace(digits, '');
  if (/[\d()/-]/.test(rest)) return numberText(value);
  return isScaled(digits, Number(whole)) ? `${numberText(value)} (${text})` : text.replace(digits, whole);
}

/** Older programs are told, in front of a newer one's comment, that they can't answer it. */
const TOLD_TO_OLD_PROGRAMS = /^\[Threaded comment\][^]*?Comment:\s*/;

export const commentText = (text: string, author = ''): string =>
  `[Comment${author.trim() && author !== NOBODY ? ` by ${author.trim()}` : ''}: ${text.replace(TOLD_TO_OLD_PROGRAMS, '').trim()}]`;

/** What a cell says, with nothing left out that its column was too narrow for. */
export function cellText(cell: CellObject, is1904: boolean): string {
  const { t: type, v: value, w: shown = '', f: formula, z: format = 'General', c: comments = [], l: link } = cell;
  const toText = () => {
    if (value === undefined || type === 'z') return formula ? `=${formula}` : '';
    if (type === 'b') return value ? 'TRUE' : 'FALSE';
    if (type !== 'n' || typeof value !== 'number') return type === 'e' ? shown || String(value) : String(value);
    const isMisread = String(format).includes('[$-') || value < 0;
    const text = isMisread ? attempt(() => showNumber(value, String(format), is1904), shown) : shown;
    if (ELAPSED.test(String(format))) return text;
    return SSF.is_date(format) ? dateText(value, EPOCHS[is1904 ? 1904 : 1900]) : shownNumber(value, text);
  };
  const address = link?.Target && !link.Target.startsWith('#') ? ` (${link.Target})` : '';
  const notes = comments.map(({ a, t: text }) => ` ${commentText(text ?? '', a)}`);
  return toText() + address + notes.join('');
}
