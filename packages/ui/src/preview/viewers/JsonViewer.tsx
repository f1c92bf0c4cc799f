import { useMemo } from 'react';
import { useTranslation } from 'react-i18next';
import { JsonView } from 'react-json-view-lite';
import { deepParseJson } from '../json.ts';

const TOGGLE = 'text-faint hover:text-foreground -ml-4 inline-block w-4 cursor-pointer select-none';
const LOOK = {
  container: 'py-3 pr-4 pl-2 font-mono text-[12.5px] leading-5 [overflow-wrap:anywhere] whitespace-break-spaces',
  childFieldsContainer: 'm-0! list-none p-0!',
  basicChildStyle: 'pl-4',
  label: 'text-muted mr-1.5',
  clickableLabel: 'text-muted mr-1.5 cursor-pointer',
  punctuation: 'text-faint',
  stringValue: 'text-success-ink',
  numberValue: 'text-accent-ink',
  booleanValue: 'text-info-ink',
  nullValue: 'text-faint',
  undefinedValue: 'text-faint',
  otherValue: '',
  expandIcon: `${TOGGLE} after:content-['▸']`,
  collapseIcon: `${TOGGLE} after:content-['▾']`,
  collapsedContent: "text-faint cursor-pointer after:content-['…']",
};

/** A part of up to this many characters starts open. */
const SMALL = 6000;
const GROUP_SIZE = 500;

const startsOpen = (level: number, value: unknown): boolean => level === 0 || JSON.stringify(value).length < SMALL;

/** Long lists come in folded ranges: a hundred thousand lines at once would stall the window. */
function inRanges(value: unknown): unknown {
  if (typeof value !== 'object' || value === null) return value;
  if (!Array.isArray(value))
    return Object.fromEntries(Object.entries(value).map(([key, part]) => [key, inRanges(part)]));
  const items = value.map(inRanges);
  if (items.length <= GROUP_SIZE) return items;
  const ranges: Record<string, unknown[]> = {};
  for (let start = 0; start < items.length; start += GROUP_SIZE) {
    const range = items.slice(start, start + GROUP_SIZE);
    ranges[`[${start} … ${start + range.length - 1}]`] = range;
  }
  return ranges;
}

export function JsonViewer({ data }: { data: unknown }) {
  const { t } = useTranslation();
  const tree = useMemo(() => inRanges(deepParseJson(data)), [data]);
  if (typeof tree !== 'object' || tree === null)
    return <pre className={`${LOOK.container} pl-5`}>{JSON.stringify(tree)}</pre>;
  const style = { ...LOOK, ariaLables: { collapseJson: t('common.hide'), expandJson: t('common.show') } };
  return <JsonView data={tree} style={style} shouldExpandNode={startsOpen} clickToExpandNode />;
}
