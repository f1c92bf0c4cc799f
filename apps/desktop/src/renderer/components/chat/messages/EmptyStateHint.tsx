/*
 * Renders one example prompt as a line of text in which some words stand out as small chips. A
 * translation key is picked by index or at random, translated, and cut by `parseHintTemplate` into
 * text and entity segments. The component then prints text segments as they are and wraps the
 * label of each entity in a styled span.
 */
import { cn } from '@velto/ui';
import { useState } from 'react';
import { useTranslation } from 'react-i18next';

type EntityType = 'source' | 'file' | 'folder' | 'skill';

export type HintSegment =
  | { type: 'text'; content: string }
  | { type: 'entity'; entityType: EntityType; label: string; provider?: string };

/**
 * The outer group is capturing, so `split` keeps the tokens, and they land at the odd indexes:
 * "Sum up {source:Gmail} now" gives "Sum up ", "{source:Gmail}", " now". A brace with another
 * kind, such as "{chat}", does not match and stays plain text.
 */
const TOKEN = /(\{(?:source|file|folder|skill)(?::[^}]+)?\})/;

/** "{source:Gmail}" reads "Gmail", "{folder}" reads "folder". */
function parseToken(token: string): HintSegment {
  // Splits at the first colon alone, so a label may hold more of them: "source:a:b" gives "source"
  // and "a:b". Without a colon `label` is undefined, and the kind itself becomes the label.
  const [entityType, label] = token.slice(1, -1).split(/:(.+)/s) as [EntityType, string?];
  const provider = entityType === 'source' ? label?.toLowerCase() : undefined;
  return { type: 'entity', entityType, label: label ?? entityType, provider };
}

function parseHintTemplate(template: string): HintSegment[] {
  return template.split(TOKEN).flatMap((part, index): HintSegment[] => {
    if (index % 2 === 1) return [parseToken(part)];
    // Empty parts arise where a token opens or ends the template or two tokens touch; they are
    // dropped.
    return part ? [{ type: 'text', content: part }] : [];
  });
}

const HINT_KEYS = [
  'hints.summarizeGmail',
  'hints.screenshotToWebsite',
  'hints.pullIssuesLinear',
  'hints.transcribeVoiceMemo',
  'hints.analyzeSpreadsheet',
  'hints.reviewGitHubPRs',
  'hints.parseInvoicePDF',
  'hints.researchExa',
  'hints.refactorCode',
  'hints.syncCalendar',
  'hints.meetingNotesToTickets',
  'hints.queryDatabase',
  'hints.fetchFigmaDesigns',
  'hints.combineSlackThreads',
  'hints.runSkillAnalyze',
];

export const getHintCount = (): number => HINT_KEYS.length;
/**
 * Returns a translation key, not the text. The remainder wraps large numbers round: with 15 keys,
 * index 16 gives the second. The index must be a whole number from 0 up, or the lookup finds
 * nothing despite the `!`.
 */
export const getHintTemplate = (index: number): string => HINT_KEYS[index % HINT_KEYS.length]!;

/** One example of what to ask; it stays the same for as long as it is shown. */
export function EmptyStateHint({ hintIndex, className }: { hintIndex?: number; className?: string }) {
  const { t } = useTranslation();
  // The initialiser runs once per mount, so a new render does not draw another hint. A given
  // `hintIndex` takes precedence over the draw.
  const [drawn] = useState(() => Math.floor(Math.random() * getHintCount()));
  const segments = parseHintTemplate(t(getHintTemplate(hintIndex ?? drawn)));
  return (
    <p className={cn('text-faint text-center text-md leading-7 text-balance select-none', className)}>
      {segments.map((segment, index) =>
        segment.type === 'text' ? (
          segment.content
        ) : (
          <span key={index} className="bg-fill-2 text-muted rounded-sm px-1.5 py-0.5 font-medium whitespace-nowrap">
            {segment.label}
          </span>
        ),
      )}
    </p>
  );
}
