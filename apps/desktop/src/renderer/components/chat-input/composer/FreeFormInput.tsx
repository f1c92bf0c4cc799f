import type { FileAttachment, SendMessageKey } from '@velto/shared/config/types';
import { cn, IconButton } from '@velto/ui';
import { ArrowUp, Paperclip, Square } from 'lucide-react';
import { useEffect, useRef, useState, type ReactNode } from 'react';
import { useTranslation } from 'react-i18next';
import { hasOpenOverlay } from '../../../lib/overlays.ts';
import { AttachmentPreview } from './AttachmentPreview.tsx';
import { useComposerAttachments } from './use-composer-attachments.ts';
import { useComposerEvents } from './use-composer-events.ts';

export interface FreeFormInputProps {
  onSubmit: (message: string, attachments?: FileAttachment[]) => void;
  onStop?: () => void;
  isProcessing?: boolean;
  disabled?: boolean;
  placeholder: string;
  /** The text to begin with; the composer owns it from then on and reports every change. */
  initialValue?: string;
  onInputChange?: (value: string) => void;
  /** Files of the stored draft; they are read when the composer is first shown. */
  loadAttachments?: () => Promise<FileAttachment[]>;
  onAttachmentsChange?: (attachments: FileAttachment[]) => void;
  sessionId?: string;
  isFocusedPanel: boolean;
  sendMessageKey: SendMessageKey;
  autoFocus?: boolean;
  /** Controls beside the attach button. */
  leadingControls?: ReactNode;
  trailingControls?: ReactNode;
}

const isSendKey = (event: React.KeyboardEvent, setting: SendMessageKey): boolean => {
  if (event.key !== 'Enter' || event.nativeEvent.isComposing) return false;
  return event.metaKey || event.ctrlKey || (setting === 'enter' && !event.shiftKey);
};

export function FreeFormInput(props: FreeFormInputProps) {
  const { onSubmit, onStop, isProcessing = false, disabled = false, placeholder, sessionId, isFocusedPanel } = props;
  const { t } = useTranslation();
  const field = useRef<HTMLTextAreaElement>(null);
  const [text, setText] = useState(props.initialValue ?? '');
  const files = useComposerAttachments(props);
  useComposerEvents({
    sessionId,
    isFocusedPanel,
    disabled,
    field,
    setText,
    addFiles: files.add,
    reloadFiles: files.reload,
  });
  useEffect(() => {
    if (props.autoFocus) field.current?.focus({ preventScroll: true });
  }, [props.autoFocus]);

  const change = (value: string) => {
    setText(value);
    props.onInputChange?.(value);
  };
  const canSend = !disabled && (text.trim() !== '' || files.attachments.length > 0);
  const submit = () => {
    // The field's own value: a key pressed a moment ago may not have been drawn yet.
    const message = (field.current?.value ?? text).trim();
    const { attachments } = files;
    if (disabled || (!message && attachments.length === 0)) return;
    onSubmit(message, attachments.length > 0 ? attachments : undefined);
    change('');
    files.clear();
    requestAnimationFrame(() => field.current?.focus());
  };
  const handleKeyDown = (event: React.KeyboardEvent) => {
    if (isSendKey(event, props.sendMessageKey)) {
      event.preventDefault();
      submit();
    } else if (event.key === 'Escape' && !event.nativeEvent.isComposing && !hasOpenOverlay()) {
      field.current?.blur();
    }
  };

  return (
    <div className={cn('flex min-h-0 flex-col', files.isDragOver && 'bg-accent/6')} {...files.dropHandlers}>
      <AttachmentPreview attachments={files.attachments} onRemove={files.remove} />
      <textarea
        ref={field}
        value={text}
        rows={1}
        disabled={disabled}
        aria-label={t('chat.messageInput')}
        placeholder={placeholder}
        className="placeholder:text-ghost field-sizing-content max-h-[min(40vh,360px)] min-h-[52px] w-full resize-none px-4 pt-3.5 pb-1 text-md outline-none"
        onChange={(event) => change(event.target.value)}
        onKeyDown={handleKeyDown}
        onPaste={files.handlePaste}
      />
      <div className="flex items-center gap-1 px-2.5 pb-2.5">
        {props.leadingControls}
        <IconButton label={t('chat.attachFiles')} onClick={files.browse}>
          <Paperclip />
        </IconButton>
        <input ref={files.picker} type="file" multiple hidden onChange={files.handlePick} />
        <span className="min-w-0 flex-1" />
        {props.trailingControls}
        {isProcessing && (
          <IconButton
            label={t('chat.stop')}
            hotkey="Esc Esc"
            className="text-foreground ring-line-strong ring-1 ring-inset"
            onClick={onStop}
          >
            <Square className="size-3! fill-current" strokeWidth={0} />
          </IconButton>
        )}
        <IconButton
          label={t(isProcessing ? 'chat.queueMessage' : 'common.send')}
          disabled={!canSend}
          className="bg-foreground text-background hover:bg-foreground hover:text-background rounded-md hover:opacity-88 disabled:opacity-25"
          onClick={submit}
        >
          <ArrowUp strokeWidth={2.25} />
        </IconButton>
      </div>
    </div>
  );
}
