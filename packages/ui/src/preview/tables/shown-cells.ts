import { attempt } from '@velto/core/attempt';
import { SSF, type CellObject, type WorkSheet } from '@e965/xlsx';

/** The library takes a dot as in "dd.mm.yyyy" for the start of a fraction, and a language for a currency. */
const withoutSlips = (format: string) =>
  format.replaceAll(/\[\$-[^\]]*\]/g, '').replaceAll(/(?<!\\)\.(?![0#?])/g, '\\.');

function signsOf(language: string): Record<string, string> {
  const parts = new Intl.NumberFormat(language).formatToParts(1_234_567.8);
  const signOf = (type: string) => parts.find((part) => part.type === type)?.value ?? '';
  return { ',': signOf('group'), '.': signOf('decimal') };
}

/** Gives each cell the text that the reader's own program would show. */
export function showCells(sheet: WorkSheet, language: string, date1904 = false): void {
  const signs = signsOf(language);
  const show = (cell: CellObject) => {
    const { t: type, v: value, w: shown, z = 'General', f: formula } = cell;
    // Programs that write workbooks without calculating leave that to whoever opens them.
    if ((value === undefined || type === 'z') && formula)
      Object.assign(cell, { t: 's', v: `=${formula}`, w: undefined });
    if (type !== 'n' || typeof value !== 'number') return;
    const format = String(z);
    const isMisread = shown === undefined || format.includes('[$-');
    const text = isMisread
      ? attempt(() => String(SSF.format(withoutSlips(format), value, { date1904 })), shown ?? String(value))
      : shown;
    cell.w = SSF.is_date(format) ? text : text.replaceAll(/(?<=\d)[.,](?=\d)/g, (sign) => signs[sign]!);
  };
  const rows = (sheet['!data'] ?? []) as (CellObject | undefined)[][];
  for (const row of rows) for (const cell of row ?? []) if (cell) show(cell);
}
