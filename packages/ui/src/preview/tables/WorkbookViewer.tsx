/*
 * Opens a workbook from its bytes and shows one sheet at a time, with a switch below to choose
 * another. Loaded runs the opener and hands the sheets to Workbook, which keeps the index of the
 * chosen one.
 */
import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import { ItemSwitch } from '../ItemSwitch.tsx';
import { Loaded } from '../viewers/Loaded.tsx';
import { openBinaryWorkbook, openTextWorkbook } from './open-workbook.ts';
import { TableView } from './TableView.tsx';
import type { Sheet } from './workbook.ts';

function Workbook({ sheets }: { sheets: Sheet[] }) {
  const { t } = useTranslation();
  const [index, setIndex] = useState(0);
  // There must be at least one sheet. The index also serves as the key of TableView, so a new
  // sheet starts with fresh state instead of the last one's scroll position.
  const { columns, rows, isCut } = sheets[index]!;
  return (
    <div className="flex h-full flex-col">
      <TableView key={index} columns={columns} rows={rows} isSheet className="min-h-0 flex-1" />
      <div className="border-line flex items-center gap-3 border-t px-3 py-1.5 empty:hidden">
        <ItemSwitch items={sheets} index={index} onChange={setIndex} />
        {isCut && <span className="text-info-ink ml-auto text-sm">{t('preview.sheetCut')}</span>}
      </div>
    </div>
  );
}

export default function WorkbookViewer({ bytes, isText }: { bytes: Uint8Array; isText: boolean }) {
  return (
    <Loaded from={bytes} load={isText ? openTextWorkbook : openBinaryWorkbook}>
      {(sheets) => <Workbook sheets={sheets} />}
    </Loaded>
  );
}
