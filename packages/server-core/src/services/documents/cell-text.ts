import { SSF, type CellObject } from '@e965/xlsx';

const DAY_MS = 86_400_000;
/** What a day is counted from, in Excel and in what old Macs wrote. */
const EPOCHS = { 1900: Date.UTC(1899, 11, 30), 1904: Date.UTC(1904, 0, 1) };

/** A moment is a number of days, and too coarse a one for its seconds to be exact. */
function dateText(days: number, epoch: number): string {
  const date = new Date(epoch + Math.round((days * DAY_MS) / 1000) * 1000);
  if (Number.isNaN(date.getTime())) return String(days);
  const [day = '', time = ''] = date.toISOString().slice(0, 19).split('T');
  const shortTime = time.replace(/:00$/, '');
  if (days < 1) return shortTime;
  return time === '00:00:00' ? day : `${day} ${shortTime}`;
}

/** What the library calls an author without a name. */
const NOBODY = 'sheetjsghost';

/** All digits that the program itself keeps, and none that only binary fractions have. */
const numberText = (value: number) => (Number.isInteger(value) ? String(value) : String(Number(value.toPrecision(15))));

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
  return /[\d()/-]/.test(rest) ? numberText(value) : text.replace(digits, whole);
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
    if (/\[(h+|m+|s+)\]/i.test(String(format))) return shown;
    return SSF.is_date(format) ? dateText(value, EPOCHS[is1904 ? 1904 : 1900]) : shownNumber(value, shown);
  };
  const address = link?.Target && !link.Target.startsWith('#') ? ` (${link.Target})` : '';
  const notes = comments.map(({ a, t: text }) => ` ${commentText(text ?? '', a)}`);
  return toText() + address + notes.join('');
}
