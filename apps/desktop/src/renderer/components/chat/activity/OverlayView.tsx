/*
 * Picks one preview overlay for the given state: first by its type, then, for what remains, by
 * forceCodeView. The overlays share the same open flag and close handler, so closing means that
 * the parent stops rendering this view.
 */
import { IconButton } from '@velto/ui';
import {
  ActivityCardsOverlay,
  CodePreviewOverlay,
  DocumentFormattedMarkdownOverlay,
  MultiDiffPreviewOverlay,
} from '@velto/ui/previews';
import { Share } from 'lucide-react';
import { useTranslation } from 'react-i18next';
import type { OverlayState } from '../use-turn-actions.ts';

export interface OverlayViewProps {
  overlay: OverlayState;
  onClose: () => void;
  onOpenFile?: (path: string) => void;
  onShareBlock?: (messageId: string) => void;
}

export default function OverlayView({ overlay, onClose, onOpenFile, onShareBlock }: OverlayViewProps) {
  const { t } = useTranslation();
  const frame = { isOpen: true, onClose };
  if (overlay.type === 'activity') return <ActivityCardsOverlay {...frame} activity={overlay.activity} />;
  if (overlay.type === 'multi-diff') return <MultiDiffPreviewOverlay {...frame} {...overlay} />;
  // The two returns above narrow the union, and only what is left has these text fields.
  const { content, title, messageId, forceCodeView } = overlay;
  // Sharing needs both a message to point at and a handler; lacking either, no button is drawn.
  const actions = messageId && onShareBlock && (
    <IconButton icon={<Share />} label={t('preview.share')} onClick={() => onShareBlock(messageId)} />
  );
  const text = { ...frame, content, title, actions };
  if (forceCodeView) return <CodePreviewOverlay {...text} language="markdown" />;
  return <DocumentFormattedMarkdownOverlay {...text} onOpenFile={onOpenFile} />;
}
