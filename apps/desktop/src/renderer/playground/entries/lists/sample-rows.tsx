/*
 * Holds the made-up sessions, sources and skills of the list previews and turns each into the
 * props of an EntityRow. slotsOf is the way in: it picks a layout by the sample's kind and fills
 * title, icon and badges. Only sessions have a shorter layout and a trailing age, and sessionRow
 * works those out. The small badge and avatar components are shared with the previews that build a
 * row by hand.
 */
import { cn, Spinner, StyledDropdownMenuItem, StyledDropdownMenuSeparator } from '@velto/ui';
import { Circle, CircleCheck, Database, Flag, Folder, Globe, Plug, Zap, type LucideIcon } from 'lucide-react';
import type { ReactNode } from 'react';
import { EntityListBadge } from '../../../components/ui/entity/entity-list-badge.tsx';
import type { EntityRowProps } from '../../../components/ui/entity/entity-row.tsx';
import { log } from '../log.ts';

/**
 * The keys define SourceType, and each value is spread into Chip as its props, so the field names
 * have to stay those that Chip takes. A new key widens the type and needs no other change here.
 */
const SOURCE_TYPE_CONFIG = {
  mcp: { label: 'MCP', colorClass: 'bg-accent/10 text-accent-ink' },
  api: { label: 'API', colorClass: 'bg-success/10 text-success-ink' },
  local: { label: 'Local', colorClass: 'bg-info/10 text-info-ink' },
};
/**
 * Lists just the states that draw a chip. A source in good order has no status at all.
 */
const SOURCE_STATUS_CONFIG = {
  needs_auth: { label: 'Sign in', colorClass: 'bg-info/10 text-info-ink' },
  failed: { label: 'Failed', colorClass: 'bg-destructive/10 text-destructive-ink' },
};

export type SourceType = keyof typeof SOURCE_TYPE_CONFIG;

interface SessionSample {
  kind: 'session';
  name: string;
  age: string;
  isDone?: boolean;
  /**
   * In a full row this shows a spinner, which takes the place of the 'New' chip.
   */
  isProcessing?: boolean;
  hasUnread?: boolean;
  isFlagged?: boolean;
  /**
   * Each label is also the React key of its chip, so the labels of one session must differ from
   * each other.
   */
  labels?: string[];
}
interface SourceSample {
  kind: 'source';
  name: string;
  type: SourceType;
  status?: keyof typeof SOURCE_STATUS_CONFIG;
  Icon: LucideIcon;
  tagline: string;
}
interface SkillSample {
  kind: 'skill';
  name: string;
  emoji?: string;
  description: string;
}
/**
 * The kind field tells the three apart and lets TypeScript narrow the type in slotsOf, where a
 * source is what remains after the other two are ruled out.
 */
export type Sample = SessionSample | SourceSample | SkillSample;

/**
 * Builds ids such as 'source-Tickets' or 'session-Plan-the-launch'. The kind in front keeps a
 * session and a skill of the same name apart. Within one kind the names must differ by more than a
 * space against a hyphen; the unnamed session becomes 'session-', so there is room for only one of
 * those.
 */
export const getId = ({ kind, name }: Sample): string => `${kind}-${name.replaceAll(' ', '-')}`;

/**
 * Between them the four cover a running, a flagged, a finished and an unnamed session. The first
 * two also make up the group in the mixed preview, so reordering changes what appears there.
 */
export const sampleSessions: SessionSample[] = [
  { kind: 'session', name: 'Fix the sign-in loop', age: '3m', isProcessing: true, hasUnread: true, labels: ['bug'] },
  {
    kind: 'session',
    name: 'Plan the launch',
    age: '40m',
    hasUnread: true,
    isFlagged: true,
    labels: ['marketing', 'priority::2', 'fourth quarter'],
  },
  { kind: 'session', name: 'Review the pricing page', age: '5h', isDone: true },
  { kind: 'session', name: '', age: '2d' },
];
export const sampleSources: SourceSample[] = [
  { kind: 'source', name: 'Tickets', type: 'mcp', Icon: Plug, tagline: 'Reads and files tickets' },
  {
    kind: 'source',
    name: 'Calendar',
    type: 'api',
    status: 'needs_auth',
    Icon: Globe,
    tagline: 'Meetings and free hours',
  },
  { kind: 'source', name: 'Notes', type: 'local', Icon: Folder, tagline: 'A folder of Markdown files' },
  {
    kind: 'source',
    name: 'Warehouse',
    type: 'mcp',
    status: 'failed',
    Icon: Database,
    tagline: 'Orders, customers and stock since 2019',
  },
  { kind: 'source', name: 'Mail', type: 'api', Icon: Globe, tagline: 'The shared inbox' },
];
export const sampleSkills: SkillSample[] = [
  { kind: 'skill', name: 'Review a change', emoji: '🔍', description: 'Reads a change for faults' },
  { kind: 'skill', name: 'Write release notes', emoji: '📝', description: 'From the merged pull requests' },
  { kind: 'skill', name: 'Sort the inbox', description: 'Labels mail and drafts the short answers' },
  { kind: 'skill', name: 'Deploy', emoji: '🚀', description: 'Builds, ships and watches for errors' },
];

/**
 * One element shared by all rows, so an item cannot tell which row it was opened from. log(...)
 * returns a handler, and calling that handler with no arguments keeps the click event out of the
 * console output.
 */
export const MOCK_MENU = (
  <>
    <StyledDropdownMenuItem onClick={() => log('Open in New Window')()}>Open in New Window</StyledDropdownMenuItem>
    <StyledDropdownMenuItem onClick={() => log('Show in Finder')()}>Show in Finder</StyledDropdownMenuItem>
    <StyledDropdownMenuSeparator />
    <StyledDropdownMenuItem variant="destructive" onClick={() => log('Delete')()}>
      Delete
    </StyledDropdownMenuItem>
  </>
);

/**
 * The icon size applies to an svg that is a direct child; an emoji takes its size from the text
 * class instead.
 */
export const MockAvatar = ({ label, children }: { label: string; children: ReactNode }) => (
  <span
    title={label}
    className="bg-fill-2 ring-line text-muted grid size-5 place-items-center rounded-[4px] text-sm ring-1 [&>svg]:size-3"
  >
    {children}
  </span>
);

const Chip = ({ label, colorClass }: { label: string; colorClass?: string }) => (
  <EntityListBadge colorClass={colorClass}>{label}</EntityListBadge>
);
export const TypeBadge = ({ type }: { type: SourceType }) => <Chip {...SOURCE_TYPE_CONFIG[type]} />;
export const Line = ({ children }: { children: string }) => (
  <span className="text-muted truncate text-sm">{children}</span>
);

/**
 * Builds the row of a session. The icon depends on isDone alone, and the age always trails the
 * title. A short row drops the spinner and the labels but keeps the flag.
 */
function sessionRow(
  { name, age, isDone, isProcessing, hasUnread, isFlagged, labels = [] }: SessionSample,
  isShort: boolean,
): EntityRowProps {
  const Icon = isDone ? CircleCheck : Circle;
  // A short row never spins, which also frees the place for 'New'. 'Fix the sign-in loop' is both
  // running and unread: its full row shows the spinner, its short row the chip.
  const isSpinning = isProcessing && !isShort;
  const shownLabels = isShort ? [] : labels;
  const badges = (
    <>
      {isSpinning && <Spinner />}
      {!isSpinning && hasUnread && <Chip label="New" colorClass="bg-accent text-paper" />}
      <span className="flex min-w-0 flex-1 gap-1 overflow-x-auto mask-r-from-[calc(100%-16px)] [scrollbar-width:none]">
        {isFlagged && (
          <EntityListBadge variant="icon" colorClass="bg-fill-2">
            <Flag className="text-info size-2.5 fill-current" />
          </EntityListBadge>
        )}
        {shownLabels.map((label) => (
          <Chip key={label} label={label} colorClass="bg-fill-2 text-muted" />
        ))}
      </span>
    </>
  );
  // The fragment above is truthy even when nothing in it is drawn, so the row gets undefined when
  // there is nothing to show, as for 'Review the pricing page'.
  const hasBadges = isSpinning || hasUnread || isFlagged || shownLabels.length > 0;
  return {
    icon: <Icon className={cn('size-4', isDone ? 'text-success' : 'text-faint')} />,
    title: name || 'Untitled',
    titleTrailing: age,
    badges: hasBadges ? badges : undefined,
  };
}

/** A short row of a session leaves out the spinner and the labels. */
export function slotsOf(sample: Sample, isShort = false): EntityRowProps {
  // isShort matters only on this path; skills and sources look the same in both lengths.
  if (sample.kind === 'session') return sessionRow(sample, isShort);
  const title = sample.name;
  // A skill without an emoji, such as 'Sort the inbox', falls back to the Zap icon.
  if (sample.kind === 'skill')
    return {
      title,
      icon: <MockAvatar label={title}>{sample.emoji ?? <Zap />}</MockAvatar>,
      badges: <Line>{sample.description}</Line>,
    };
  const icon = (
    <MockAvatar label={title}>
      <sample.Icon />
    </MockAvatar>
  );
  const badges = (
    <>
      <TypeBadge type={sample.type} />
      {sample.status && <Chip {...SOURCE_STATUS_CONFIG[sample.status]} />}
      <Line>{sample.tagline}</Line>
    </>
  );
  return { title, icon, badges };
}
