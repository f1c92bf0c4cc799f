/*
 * Draws a JSON block as a table that can be filtered, copied, saved as a workbook and opened in an
 * overlay. `TableBlock` parses the block and takes the rows it holds itself; failing that, it
 * reads the first file the block names and lets `TableOfFile` look for rows in that text. Both
 * ways end in `Table`, which holds the filter and the overlay state. Text that is no JSON object,
 * or that leads to neither rows nor a readable file, gets the fallback.
 */
import { isRecord } from '@velto/shared/utils/is-record';
import { tryParseJson } from '@velto/shared/utils/try-parse-json';
import { Download } from 'lucide-react';
import { useDeferredValue, useMemo, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { usePlatform } from '../../platform/PlatformContext.tsx';
import { OverlayFrame } from '../../preview/overlays/OverlayFrame.tsx';
import { cellText, filterRows, tableToMarkdown, toTableData, type TableData } from '../../preview/tables/table-data.ts';
import { TableView } from '../../preview/tables/TableView.tsx';
import { FailureNotice, Loaded } from '../../preview/viewers/Loaded.tsx';
import { IconButton } from '../../widgets/IconButton.tsx';
import { CopyButton } from '../code/CopyButton.tsx';
import { filesOf } from './block-files.ts';
import { BlockFrame, ExpandButton, type BlockProps } from './BlockFrame.tsx';

interface TableProps {
  block: Record<string, unknown>;
  isSheet: boolean;
}

function Table({ block, data, isSheet }: TableProps & { data: TableData }) {
  const { t } = useTranslation();
  const [query, setQuery] = useState('');
  const [isExpanded, setExpanded] = useState(false);
  // The input shows each keystroke at once, while the filtering of a large table may lag behind
  // it.
  const settledQuery = useDeferredValue(query);
  // Copying and saving use `shown` as well, so they hand out the filtered rows and not the whole
  // table.
  const shown = useMemo(() => ({ ...data, rows: filterRows(data, settledQuery) }), [data, settledQuery]);
  const title = cellText(block.title ?? block.filename) || t('preview.table');
  const save = async () => {
    // Imported on the click, so that drawing a table doesn't have to wait for the workbook code.
    const { saveWorkbook } = await import('../../preview/tables/workbook.ts');
    saveWorkbook(shown, cellText(block.filename) || title);
  };
  // Used in both the frame and the overlay. The query lives in `Table`, so a filter typed in one
  // also holds in the other.
  const tools = (
    <>
      <input
        type="search"
        value={query}
        aria-label={t('preview.filterRows')}
        placeholder={t('preview.filterRows')}
        onChange={({ target }) => setQuery(target.value)}
        className="bg-fill-1 placeholder:text-faint focus:ring-line-focus mr-1 h-6 w-32 min-w-0 rounded-sm px-2 text-sm outline-none focus:ring-1"
      />
      <CopyButton text={() => tableToMarkdown(shown)} />
      <IconButton icon={<Download />} label={t('preview.saveWorkbook')} onClick={() => void save()} />
    </>
  );
  return (
    <BlockFrame
      title={title}
      actions={
        <>
          {tools}
          <ExpandButton onClick={() => setExpanded(true)} />
        </>
      }
    >
      <TableView {...shown} isSheet={isSheet} className="-mb-px max-h-[400px]" />
      <OverlayFrame isOpen={isExpanded} onClose={() => setExpanded(false)} title={title} actions={tools}>
        <TableView {...shown} isSheet={isSheet} className="h-full" />
      </OverlayFrame>
    </BlockFrame>
  );
}

function TableOfFile({ text, ...props }: TableProps & { text: string }) {
  const { t } = useTranslation();
  const { block } = props;
  const data = useMemo(() => toTableData(block, tryParseJson(text)), [block, text]);
  // The file has been read by now, so a lack of rows is reported in a notice instead of giving way
  // to the fallback.
  return data ? <Table {...props} data={data} /> : <FailureNotice reason={t('preview.noRows')} />;
}

export default function TableBlock({ code, language, fallback }: BlockProps) {
  const { onReadFile } = usePlatform();
  const block = useMemo(() => tryParseJson(code), [code]);
  // Both hooks stand above the early returns, because React needs them to run in the same order on
  // every render.
  const data = useMemo(() => (isRecord(block) ? toTableData(block) : undefined), [block]);
  if (!isRecord(block)) return fallback;
  const props = { block, isSheet: language === 'spreadsheet' };
  if (data) return <Table {...props} data={data} />;
  // Further files are left alone. A platform that can't read files has no `onReadFile`, and then
  // the fallback is drawn.
  const [file] = filesOf(block);
  if (!file || !onReadFile) return fallback;
  return (
    <Loaded from={file.src} load={onReadFile}>
      {(text) => <TableOfFile {...props} text={text} />}
    </Loaded>
  );
}
