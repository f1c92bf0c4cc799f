/*
 * Draws a plan as a titled card with a copy button, its Markdown and, where it can be accepted, a
 * footer with the choices. The card keeps no state: each decision goes straight to a callback of
 * the parent. The footer is keyed by the message, so a new plan gets new buttons instead of
 * inheriting those that a click or the focus was already on.
 */
import { useTranslation } from 'react-i18next';
import { CopyButton } from '../markdown/code/CopyButton.tsx';
import { MemoizedMarkdown } from '../markdown/Markdown.tsx';

interface PlanCardProps {
  text: string;
  messageId: string;
  /**
   * Not enough by itself: without `onAccept` the footer is left out too.
   */
  canAccept: boolean;
  /** The chat is in Explore, and a plan that is accepted there runs in Execute. */
  switchesMode?: boolean;
  onAccept?: () => void;
  /**
   * Adds a second button to the footer, so it has no effect where the footer is not drawn.
   */
  onAcceptWithCompact?: () => void;
  onUrlClick?: (url: string) => void;
  onFileClick?: (path: string) => void;
}

/** A plan that the agent hands in before it changes anything. */
export function PlanCard(props: PlanCardProps) {
  // What remains in `actions` is spread onto the Markdown, here the two link handlers. A new prop
  // of the card has to be taken out by name, or it ends up there as well.
  const { text, messageId, canAccept, switchesMode, onAccept, onAcceptWithCompact, ...actions } = props;
  const { t } = useTranslation();
  return (
    <section
      aria-label={t('plan.title')}
      className="ring-line-strong my-3 overflow-hidden rounded-lg ring-1 ring-inset"
    >
      <header className="bg-fill-1 border-line flex h-9 items-center justify-between border-b pr-1.5 pl-4 font-medium">
        {t('plan.title')}
        <CopyButton text={text} />
      </header>
      <div data-search-root="response" data-message-id={messageId}>
        <MemoizedMarkdown isToBeApproved className="px-4 py-3.5" {...actions}>
          {text}
        </MemoizedMarkdown>
      </div>
      {canAccept && onAccept && (
        <footer
          key={messageId}
          tabIndex={-1}
          data-asks
          className="no-hasty-clicks border-line flex flex-wrap items-center gap-2 border-t px-3 py-2.5"
        >
          <button
            type="button"
            className="bg-foreground text-background h-8 rounded-md px-3.5 font-medium hover:opacity-88"
            onClick={onAccept}
          >
            {t('plan.accept')}
          </button>
          {onAcceptWithCompact && (
            <button
              type="button"
              className="hover:bg-fill-2 text-muted h-8 rounded-md px-3"
              onClick={onAcceptWithCompact}
            >
              {t('plan.acceptWithCompact')}
            </button>
          )}
          <span className="text-faint ml-auto text-sm">{t('plan.hint')}</span>
          {switchesMode && (
            <p className="text-muted w-full text-sm">{t('plan.switchesMode', { mode: t('mode.execute') })}</p>
          )}
        </footer>
      )}
    </section>
  );
}
