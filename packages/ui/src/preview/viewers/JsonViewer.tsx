/*
 * Shows data as a tree that can be folded. The data is first parsed in depth and rebuilt with long
 * lists, records and slow texts split into named ranges; then the size of the rebuilt tree decides
 * which parts start open. Tree and decision are made together and kept per data object, since the
 * tree component takes a new decision function as a reason to reset its folds.
 */
import { isRecord } from '@velto/shared/utils/is-record';
import { useMemo } from 'react';
import { useTranslation } from 'react-i18next';
import { JsonView } from 'react-json-view-lite';
import { cutIntoParts, LONGEST_PART } from '../../foreign/LongText.tsx';
import { isSlowToLayOut } from '../../foreign/slow-scripts.ts';
import { deepParseJson } from '../json.ts';

/**
 * The negative margin cancels the arrow's width and hangs it in the padding of its row, so labels
 * line up with or without one.
 */
const TOGGLE = 'text-faint hover:text-foreground -ml-4 inline-block w-4 cursor-pointer select-none';
const LOOK = {
  container: 'py-3 pr-4 pl-2 font-mono text-[12.5px] leading-5 [overflow-wrap:anywhere] whitespace-break-spaces',
  childFieldsContainer: 'm-0! list-none p-0!',
  /** Out of sight it is not laid out. */
  basicChildStyle: 'pl-4 [contain-intrinsic-height:auto_20px] [content-visibility:auto]',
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
/**
 * The most members a list or record may have before it is split, and the size of each range but
 * perhaps the last.
 */
const GROUP_SIZE = 500;
const LONGEST_KEY = 1000;

/** Many small parts are as much to draw as a large one. */
const MOST_MEMBERS_OPEN = 3000;

/** Each under the numbers of its first and its last member. */
function numbered(parts: { length: number }[]): Record<string, unknown> {
  // Runs on over the parts: lengths of 500, 500 and 200 give "[0 … 499]", "[500 … 999]" and "[1000
  // … 1199]". Such names don't look like integers, so the object keeps them in this order.
  let start = 0;
  const named = parts.map((part) => {
    const name = `[${start} … ${start + part.length - 1}]`;
    start += part.length;
    return [name, part];
  });
  return Object.fromEntries(named);
}

const inGroups = <Member,>(members: Member[]): Member[][] =>
  Array.from({ length: Math.ceil(members.length / GROUP_SIZE) }, (_, group) =>
    members.slice(group * GROUP_SIZE, (group + 1) * GROUP_SIZE),
  );

/**
 * The index keeps two long keys with the same first 1000 characters apart; as equal names, the
 * later would replace the earlier.
 */
const shorten = (key: string, index: number): string =>
  key.length > LONGEST_KEY ? `${key.slice(0, LONGEST_KEY)}… [${index}]` : key;

/** Long lists, records and texts come in folded ranges: a hundred thousand lines at once would stall the window. */
function inRanges(value: unknown): unknown {
  if (typeof value === 'string')
    return value.length > LONGEST_PART && isSlowToLayOut(value) ? numbered(cutIntoParts(value)) : value;
  if (Array.isArray(value)) {
    // Members are rebuilt before they are grouped, so the ranges themselves are not split once
    // more.
    const members = value.map(inRanges);
    return members.length > GROUP_SIZE ? numbered(inGroups(members)) : members;
  }
  if (!isRecord(value)) return value;
  const fields = Object.entries(value).map(([key, part], index) => [shorten(key, index), inRanges(part)]);
  if (fields.length <= GROUP_SIZE) return Object.fromEntries(fields);
  // Fields are grouped as pairs of key and value, and each group must be turned back into a
  // record, or it would show as a list of pairs.
  const groups = Object.entries(numbered(inGroups(fields)));
  return Object.fromEntries(groups.map(([range, group]) => [range, Object.fromEntries(group as [string, unknown][])]));
}

/**
 * A value counts itself as well as what it holds: { a: 1, b: [2, 3] } gives 5.
 */
const countMembers = (value: unknown): number =>
  typeof value === 'object' && value !== null
    ? Object.values(value).reduce((sum: number, part) => sum + countMembers(part), 1)
    : 1;

function toTree(data: unknown) {
  const tree = inRanges(deepParseJson(data));
  const opensParts = countMembers(tree) < MOST_MEMBERS_OPEN;
  // The root opens whatever its size, and being tested first it is spared from being written out
  // as a string, as are all parts of a tree with too many members.
  const startsOpen = (level: number, value: unknown) =>
    level === 0 || (opensParts && JSON.stringify(value).length < SMALL);
  return { tree, startsOpen };
}

export function JsonViewer({ data }: { data: unknown }) {
  const { t } = useTranslation();
  // Another function would open and fold all parts anew.
  const { tree, startsOpen } = useMemo(() => toTree(data), [data]);
  // The tree component takes objects and lists; a bare string, number or null is printed as JSON
  // instead.
  if (typeof tree !== 'object' || tree === null)
    return <pre className={`${LOOK.container} pl-5`}>{JSON.stringify(tree)}</pre>;
  // "ariaLables" is the library's own spelling of the key.
  const style = { ...LOOK, ariaLables: { collapseJson: t('common.hide'), expandJson: t('common.show') } };
  return <JsonView data={tree} style={style} shouldExpandNode={startsOpen} clickToExpandNode />;
}
