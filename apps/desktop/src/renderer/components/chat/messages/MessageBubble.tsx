/*
 * Draws one message of a conversation according to its role. `MessageBubble` hands user messages
 * to the shared bubble and errors to `ErrorMessage`, and draws status, info and warning lines here
 * or through `InfoLine`. Texts of the last three pass through `translateEngineText` together with
 * `message.said`, while a user's own words are shown untranslated.
 */
import type { ContentBadge, Message, MessagePurpose } from '@velto/core/index';
import { translateEngineText } from '@velto/shared/i18n/engine-text';
import { cn, Spinner, UserMessageBubble } from '@velto/ui';
import { CircleAlert, CircleCheck, Info, TriangleAlert } from 'lucide-react';
import { memo } from 'react';
import { useTranslation } from 'react-i18next';
import { readPlanApproval } from '../../../lib/sessions/plan-approval.ts';
import { ErrorMessage } from './ErrorMessage.tsx';

interface MessageBubbleProps {
  message: Message;
  sessionId: string;
  onOpenFile: (path: string) => void;
  onOpenUrl: (url: string) => void;
  /**
   * Reaches error messages only; the other roles ignore it.
   */
  onRetry?: () => void;
  compactMode?: boolean;
  isRevealed?: boolean;
}

/**
 * Keyed by `infoLevel`. A new level needs an entry here, or taking `Icon` and `color` from the
 * missing entry throws.
 */
const INFO_LOOKS = {
  info: { Icon: Info, color: 'text-faint' },
  warning: { Icon: TriangleAlert, color: 'text-info-ink' },
  error: { Icon: CircleAlert, color: 'text-destructive-ink' },
  success: { Icon: CircleCheck, color: 'text-success-ink' },
};

function InfoLine({ message }: { message: Message }) {
  const { t } = useTranslation();
  // With a level, there was nothing to compact.
  if (message.statusType === 'compaction_complete' && !message.infoLevel) {
    // A completed compaction becomes a divider across the conversation, and the message's own
    // content is not shown.
    return (
      <div className="text-faint my-8 flex items-center gap-4 text-sm select-none">
        <span className="bg-line h-px flex-1" />
        {t('chat.conversationCompacted')}
        <span className="bg-line h-px flex-1" />
      </div>
    );
  }
  // A message without a level looks like plain information.
  const { Icon, color } = INFO_LOOKS[message.infoLevel ?? 'info'];
  return (
    <p className={cn('my-2 flex items-start gap-2', color)}>
      <Icon className="mt-0.5 size-4 shrink-0" strokeWidth={1.75} />
      {translateEngineText(message.content, message.said)}
    </p>
  );
}

/**
 * Purposes that are missing here, such as "plan_approval", show no author above the bubble.
 */
const AUTHORS: Partial<Record<MessagePurpose, string>> = {
  run: 'chat.fromRun',
  automation: 'chat.fromAutomation',
  agent: 'chat.fromAgent',
};

/** Older files have none for the heading above what the user added to an accepted plan. */
const badgesOf = ({ purpose, content, badges = [] }: Message): ContentBadge[] =>
  purpose ? badges : [...(readPlanApproval(content)?.badges ?? []), ...badges];

/**
 * `memo` compares props by identity. A changed message must therefore arrive as a new object, and
 * the callbacks should keep their identity, or else every bubble renders again with its parent.
 */
export const MessageBubble = memo(function MessageBubble(props: MessageBubbleProps) {
  const { message, sessionId, onOpenFile, onOpenUrl, onRetry, compactMode } = props;
  const { t } = useTranslation();
  // Stays undefined for a message without a purpose as well as for a purpose without an author.
  const authorKey = message.purpose && AUTHORS[message.purpose];
  switch (message.role) {
    // An approved plan shows a fixed translated text in place of its content. A message that is
    // both pending and unsent is not drawn as pending. Where no purpose is set, `badgesOf` puts
    // the badges read from the text before the stored ones.
    case 'user':
      return (
        <UserMessageBubble
          content={message.purpose === 'plan_approval' ? t('plan.approved') : message.content}
          attachments={message.attachments}
          badges={badgesOf(message)}
          author={authorKey && t(authorKey)}
          isPending={message.isPending && !message.isUnsent}
          isRevealed={props.isRevealed}
          isQueued={message.isQueued}
          onUrlClick={onOpenUrl}
          onFileClick={onOpenFile}
          compactMode={compactMode}
        />
      );
    case 'error':
      return <ErrorMessage message={message} sessionId={sessionId} onOpenUrl={onOpenUrl} onRetry={onRetry} />;
    case 'status':
      return (
        <p className="text-faint my-2 flex items-center gap-2">
          <Spinner />
          {translateEngineText(message.content, message.said)}
        </p>
      );
    case 'info':
      return <InfoLine message={message} />;
    case 'warning':
      return (
        <div className="bg-info/8 ring-info/25 text-info-ink my-3 rounded-lg px-4 py-3 ring-1 ring-inset">
          <p className="font-semibold">{t('common.warning')}</p>
          <p className="[overflow-wrap:anywhere]">{translateEngineText(message.content, message.said)}</p>
        </div>
      );
    // Any other role leaves no trace here.
    default:
      return null;
  }
});
