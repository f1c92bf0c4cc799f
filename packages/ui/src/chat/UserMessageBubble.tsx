/*
 * Draws a sent message: its attachments on top, then a bubble with the text, its badges, links and
 * follow-ups. The content is first split into text and follow-ups; the text is cut at the badge
 * offsets, and what lies between the badges has its web addresses turned into links. Link clicks
 * travel through MarkdownActionsContext to `onUrlClick`, while badges and attachments both call
 * `onFileClick`. The one piece of state held here is whether a long text has been opened. With an
 * `author`, the bubble moves to the other side and folds much sooner.
 */
import type { ContentBadge, StoredAttachment } from '@velto/core/index';
import { breakEndlessWords } from '@velto/shared/utils/endless-words';
import { FileText } from 'lucide-react';
import { useState, type ReactNode } from 'react';
import { useTranslation } from 'react-i18next';
import { cn } from '../cn.ts';
import { ForeignIcon } from '../foreign/ForeignIcon.tsx';
import { escapeToLine } from '../foreign/hidden-text.ts';
import { LongText } from '../foreign/LongText.tsx';
import { remoteHostOf } from '../foreign/remote-host.ts';
import { hasEndlessWord } from '../foreign/slow-scripts.ts';
import { Link } from '../markdown/Link.tsx';
import { MarkdownActionsContext } from '../markdown/MarkdownContext.tsx';
import { SentFollowUps, splitFollowUps } from './SentFollowUps.tsx';

interface UserMessageBubbleProps {
  content: string;
  attachments?: StoredAttachment[];
  /**
   * Their `start` and `end` are offsets into the text that is left once the follow-ups are split
   * off.
   */
  badges?: ContentBadge[];
  /** Who has written it in place of the user. */
  author?: string;
  /**
   * Announced to screen readers alone, and not while `isQueued` is set, which has its own visible
   * line.
   */
  isPending?: boolean;
  isQueued?: boolean;
  onUrlClick?: (url: string) => void;
  /**
   * Gets the `filePath` of a badge or the `storedPath` of an attachment. Without it, badges are
   * drawn as plain text and not as buttons.
   */
  onFileClick?: (path: string) => void;
  compactMode?: boolean;
  /** Shows a long text whole, for a search match in it. */
  isRevealed?: boolean;
}

/**
 * Compared with `content.length`, so it counts UTF-16 units: a text of exactly 1800 is not yet
 * long.
 */
const LONG_TEXT = 1800;
/** What others write is for the agent; few want to read it. */
const LONG_FOREIGN_TEXT = 240;

function BadgeIcon({ icon }: { icon?: string }) {
  // An icon with a remote host is left out altogether, without even the empty box that ForeignIcon
  // gets as its fallback.
  if (!icon || remoteHostOf(icon)) return null;
  // The `u` flag makes the dot match whole code points, so an emoji joined from several still
  // fits: "emoji:🚀" gives "🚀". With nothing or more than 16 code points after the colon there is
  // no match, and the value goes on to ForeignIcon.
  const emoji = /^emoji:(.{1,16})$/u.exec(icon)?.[1];
  if (emoji) return <span aria-hidden>{emoji}</span>;
  return <ForeignIcon src={icon} className="size-3" fallback={<span className="size-3" />} />;
}

function Badge({ badge, onFileClick }: { badge: ContentBadge; onFileClick?: (path: string) => void }) {
  const look = 'bg-fill-3 mx-px inline-flex items-center gap-1 rounded-xs px-1 align-baseline font-medium';
  const icon = <BadgeIcon icon={badge.iconDataUrl} />;
  const { filePath } = badge;
  // A button needs both a path and somebody to take it; otherwise the badge keeps its look but
  // can't be clicked.
  if (!filePath || !onFileClick) {
    return (
      <span className={look}>
        {icon}
        {badge.label}
      </span>
    );
  }
  return (
    <button
      type="button"
      title={filePath}
      className={cn(look, 'hover:underline')}
      onClick={() => onFileClick(filePath)}
    >
      {icon}
      {badge.label}
    </button>
  );
}

/** Without the stop behind it, and with a bracket only if it has both. */
const ADDRESS = /(https?:\/\/(?:[^\s<>"'()]|\([^\s<>"'()]*\))*(?:[^\s<>"'()[\].,;:!?*_]|\([^\s<>"'()]*\)))/gi;

const withLinks = (text: string): ReactNode =>
  text.split(ADDRESS).map((part, index) =>
    index % 2 === 0 ? (
      part
    ) : (
      <Link key={index} href={part}>
        {part}
      </Link>
    ),
  );

function Plain({ children: text }: { children: string }) {
  return <LongText draw={withLinks}>{breakEndlessWords(text)}</LongText>;
}

/** Puts badges at their offsets. One that overlaps another is left out. */
function withBadges(content: string, badges: ContentBadge[], onFileClick?: (path: string) => void): ReactNode[] {
  const parts: ReactNode[] = [];
  // Where the last placed badge ended. The text before it is already in `parts`.
  let position = 0;
  // `toSorted` makes a copy, so the array in the caller's props keeps its order. The loop needs
  // ascending starts, since it moves through the text once and never goes back.
  for (const badge of badges.toSorted((a, b) => a.start - b.start)) {
    // With badges at 0–5 and 3–8, the second starts before position 5 and is skipped; its
    // characters then appear as plain text. A negative start or an end beyond the text is skipped
    // in the same way.
    if (badge.start < position || badge.end > content.length) continue;
    parts.push(<Plain key={position}>{content.slice(position, badge.start)}</Plain>);
    parts.push(<Badge key={`badge-${badge.start}`} badge={badge} onFileClick={onFileClick} />);
    position = badge.end;
  }
  // What follows the last badge, or the whole text when no badge was placed.
  parts.push(<Plain key={position}>{content.slice(position)}</Plain>);
  return parts;
}

function Attachment({ attachment, onOpen }: { attachment: StoredAttachment; onOpen?: (path: string) => void }) {
  const { t } = useTranslation();
  const { thumbnailBase64, storedPath, isOnlyFile } = attachment;
  // Somebody in a chat platform may have sent it, and named it as they liked.
  const name = escapeToLine(attachment.name);
  return (
    <button
      type="button"
      title={name}
      className="ring-line hover:ring-line-strong bg-paper flex h-12 max-w-56 items-center gap-2 overflow-hidden rounded-md pr-3 text-left text-sm ring-1 ring-inset"
      onClick={() => onOpen?.(storedPath)}
    >
      {thumbnailBase64 ? (
        <img src={`data:image/png;base64,${thumbnailBase64}`} alt="" className="size-12 object-cover" />
      ) : (
        <FileText className="text-ghost ml-3 size-5 shrink-0" strokeWidth={1.5} />
      )}
      <span className="min-w-0">
        <span className="block truncate">{name}</span>
        {isOnlyFile && <span className="text-faint block truncate text-xs">{t('chat.onlyFile')}</span>}
      </span>
    </button>
  );
}

export function UserMessageBubble(props: UserMessageBubbleProps) {
  const { content, attachments = [], badges = [], author, isQueued, onUrlClick, onFileClick, compactMode } = props;
  const { t } = useTranslation();
  // Kept while `isRevealed` is set, so a text that was open before a search match is open again
  // after it.
  const [isOpen, setOpen] = useState(false);
  const { text, followUps } = splitFollowUps(content);
  const [mostCharacters, mostLines] = author ? [LONG_FOREIGN_TEXT, 3] : [LONG_TEXT, 24];
  // Measures the whole content, follow-ups included, since they share the folded box. For the
  // user, 24 lines still fit and 25 fold; for another author, 3 fit and 4 fold. `isRevealed`
  // overrules both limits and also takes away the button for more or less.
  const isLong = !props.isRevealed && (content.length > mostCharacters || content.split('\n').length > mostLines);
  return (
    <div
      role="group"
      // On the screen, the side that it stands on tells who says it.
      aria-label={author ?? t('chat.you')}
      className={cn('flex flex-col gap-1.5', author ? 'items-start' : 'items-end')}
    >
      {attachments.length > 0 && (
        <div className="flex max-w-[85%] flex-wrap justify-end gap-1.5">
          {attachments.map((attachment) => (
            <Attachment key={attachment.id} attachment={attachment} onOpen={onFileClick} />
          ))}
        </div>
      )}
      {content && (
        <div
          className={cn(
            '[&_a]:underline [&_a]:decoration-ghost [&_a]:underline-offset-3 contain-paint max-w-[85%] rounded-xl px-3.5 py-2 [overflow-wrap:anywhere] whitespace-break-spaces',
            author
              ? 'ring-line text-muted rounded-bl-xs text-base ring-1 ring-inset'
              : 'bg-bubble text-md rounded-br-xs',
            hasEndlessWord(content) && '[font-kerning:none]',
            compactMode && 'max-w-[92%]',
            isQueued && 'opacity-60',
          )}
        >
          {author && <p className="text-faint mb-1 text-sm">{author}</p>}
          <div
            data-search-root="message"
            dir="auto"
            className={cn(
              isLong && !isOpen && 'overflow-hidden [mask-image:linear-gradient(black_70%,transparent)]',
              isLong && !isOpen && (author ? 'max-h-10' : 'max-h-60'),
            )}
          >
            <MarkdownActionsContext value={{ onUrlClick }}>
              {withBadges(text, badges, onFileClick)}
            </MarkdownActionsContext>
            <SentFollowUps followUps={followUps} />
          </div>
          {isLong && (
            <button
              type="button"
              aria-expanded={isOpen}
              className="text-faint hover:text-foreground mt-1 text-sm"
              onClick={() => setOpen(!isOpen)}
            >
              {t(isOpen ? 'common.showLess' : 'common.showMore')}
            </button>
          )}
        </div>
      )}
      {isQueued && <span className="text-faint pr-1 text-sm">{t('chat.queued')}</span>}
      {props.isPending && !isQueued && <span className="sr-only">{t('chat.sending')}</span>}
    </div>
  );
}
