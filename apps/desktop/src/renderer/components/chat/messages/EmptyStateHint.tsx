import { cn } from '@velto/ui';
import { useState } from 'react';
import { useTranslation } from 'react-i18next';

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
const TOKEN = /(\{(?:source|file|folder|skill)(?::[^}]+)?\})/;

export const getHintCount = (): number => HINT_KEYS.length;
export const getHintTemplate = (index: number): string => HINT_KEYS[index % HINT_KEYS.length]!;

/** "{source:Gmail}" reads "Gmail", "{folder}" reads "folder". */
const labelOf = (token: string) => token.slice(1, -1).replace(/^\w+:/, '');

/** One example of what to ask; it stays the same for as long as it is shown. */
export function EmptyStateHint({ hintIndex, className }: { hintIndex?: number; className?: string }) {
  const { t } = useTranslation();
  const [drawn] = useState(() => Math.floor(Math.random() * getHintCount()));
  const parts = t(getHintTemplate(hintIndex ?? drawn)).split(TOKEN);
  return (
    <p className={cn('text-faint text-center text-md leading-7 text-balance select-none', className)}>
      {parts.map((part, index) =>
        index % 2 === 0 ? (
          part
        ) : (
          <span key={index} className="bg-fill-2 text-muted rounded-sm px-1.5 py-0.5 font-medium whitespace-nowrap">
            {labelOf(part)}
          </span>
        ),
      )}
    </p>
  );
}
