import { useMemo, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { ItemSwitch } from '../ItemSwitch.tsx';
import { TableView } from './TableView.tsx';
import { readWorkbook } from './workbook.ts';

export default function WorkbookViewer({ bytes, isText }: { bytes: Uint8Array; isText: boolean }) {
  const { t } = useTranslation();
  const sheets = useMemo(() => readWorkbook(bytes, isText), [bytes, isText]);
  const [index, setIndex] = useState(0);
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
