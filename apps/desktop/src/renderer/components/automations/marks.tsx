/*
 * Maps automation events and action types to their icons, tones and badges. An event is first
 * reduced to its category, and the tables here are keyed by that category, so a newly added event
 * needs no entry of its own. Action types are looked up directly.
 */
import { cn } from '@velto/ui';
import {
  CircleCheck,
  Clock,
  Flag,
  ListChecks,
  MessageSquare,
  Shield,
  ShieldBan,
  SquareDashed,
  Tag,
  TriangleAlert,
  Webhook,
  Workflow,
  Zap,
  type LucideIcon,
} from 'lucide-react';
import { useTranslation } from 'react-i18next';
import type { AutomationAction, AutomationTrigger } from '../../lib/automations/types.ts';
import { Info_Badge, type BadgeColor } from '../info/Info_Badge.tsx';
import { getEventCategory, type EventCategory } from './model/events.ts';

const SUCCESS = 'bg-success/10 text-success-ink';
const ACCENT = 'bg-accent/10 text-accent-ink';
const INFO = 'bg-info/10 text-info-ink';
const NEUTRAL = 'bg-fill-2 text-muted';

/**
 * The Record type demands an entry for each category, so adding one to the events model fails to
 * compile until it has a look here. The avatar relies on this and has no fallback.
 */
const LOOKS: Record<EventCategory, [glyph: LucideIcon, tone: string]> = {
  scheduled: [Clock, SUCCESS],
  label: [Tag, ACCENT],
  permission: [Shield, INFO],
  flag: [Flag, INFO],
  todo: [ListChecks, INFO],
  'agent-pre': [Zap, INFO],
  'agent-post': [CircleCheck, SUCCESS],
  'agent-error': [TriangleAlert, 'bg-destructive/10 text-destructive-ink'],
  session: [MessageSquare, NEUTRAL],
  external: [Webhook, ACCENT],
  other: [Webhook, NEUTRAL],
};

const SIZES = { xs: 'size-3.5', sm: 'size-4', md: 'size-5', lg: 'size-6' };

interface AutomationAvatarProps {
  event: AutomationTrigger;
  size?: keyof typeof SIZES;
  /** Fills its parent. */
  fluid?: boolean;
}

/**
 * The glyph is sized as a share of the box, so it scales with every size and also when fluid,
 * where the size prop has no effect.
 */
export function AutomationAvatar({ event, size = 'md', fluid }: AutomationAvatarProps) {
  const [Glyph, tone] = LOOKS[getEventCategory(event)];
  return (
    <span
      className={cn(
        'ring-line grid shrink-0 place-items-center rounded-xs ring-1',
        tone,
        fluid ? 'size-full' : SIZES[size],
      )}
    >
      <Glyph className="size-[60%]!" />
    </span>
  );
}

/**
 * Partial on purpose: a category without an entry gets the neutral event badge from PhaseBadge.
 * The first item is the last part of a translation key, not a text to show.
 */
const CATEGORY_BADGE: Partial<Record<EventCategory, [phase: string, color: BadgeColor]>> = {
  scheduled: ['scheduled', 'success'],
  'agent-pre': ['before', 'warning'],
  'agent-post': ['after', 'success'],
  'agent-error': ['error', 'destructive'],
  external: ['external', 'default'],
};

export function PhaseBadge({ event }: { event: AutomationTrigger }) {
  const { t } = useTranslation();
  // A label event, for instance, has no entry here and so becomes the phase "event" in the default
  // color.
  const [phase, color] = CATEGORY_BADGE[getEventCategory(event)] ?? ['event', 'default'];
  return <Info_Badge color={color}>{t(`automations.phase.${phase}`)}</Info_Badge>;
}

/**
 * Needs a key for each action type, since ActionTypeIcon renders the result without a check.
 */
const ACTION_GLYPHS = { prompt: MessageSquare, webhook: Webhook, deny: ShieldBan, flow: Workflow, air: SquareDashed };

export function ActionTypeIcon({ type }: { type: AutomationAction['type'] }) {
  const Glyph = ACTION_GLYPHS[type];
  return <Glyph className={cn('mt-[3px] size-3.5 shrink-0', type === 'deny' ? 'text-info-ink' : 'text-muted')} />;
}
