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

/** Many small parts are as much to draw as a large one. */
const MOST_MEMBERS_OPEN = 3000;

/** Long lists and records come in folded ranges: a hundred thousand lines at once would stall the window. */
function inRanges(value: unknown): unknown {
  if (typeof value !== 'object' || value === null) return value;
  const members = Object.entries(value).map(([key, part]) => [key, inRanges(part)] as const);
  const gather = (range: typeof members) =>
    Array.isArray(value) ? range.map(([, part]) => part) : Object.fromEntries(range);
  if (members.length <= GROUP_SIZE) return gather(members);
  const ranges: Record<string, unknown> = {};
  for (let start = 0; start < members.length; start += GROUP_SIZE) {
    const range = members.slice(start, start + GROUP_SIZE);
    ranges[`[${start} … ${start + range.length - 1}]`] = gather(range);
  }
  return ranges;
}

export function JsonViewer({ data }: { data: unknown }) {
  const { t } = useTranslation();
  const tree = useMemo(() => inRanges(deepParseJson(data)), [data]);
  if (typeof tree !== 'object' || tree === null)
    return <pre className={`${LOOK.container} pl-5`}>{JSON.stringify(tree)}</pre>;
  const opensParts = JSON.stringify(tree).split(',').length < MOST_MEMBERS_OPEN;
  const startsOpen = (level: number, value: unknown) =>
    level === 0 || (opensParts && JSON.stringify(value).length < SMALL);
  const style = { ...LOOK, ariaLables: { collapseJson: t('common.hide'), expandJson: t('common.show') } };
  return <JsonView data={tree} style={style} shouldExpandNode={startsOpen} clickToExpandNode />;
}
