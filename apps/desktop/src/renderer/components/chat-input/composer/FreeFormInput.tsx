/*
 * Draws the composer and joins its parts, while what they do comes from the object that
 * `useComposer` returns. Edits and keys go from the text field to its handlers, dropped and pasted
 * files to `files`, and the toolbar gets the same object, so that the parts share one state.
 * Worked out here are the turning placeholder, the mention tokens and the field's attributes.
 * Focus is tied to the settings and the menus here too, and a collapsed composer asks its owner to
 * expand it.
 */
import { cn } from '@velto/ui';
import { useCallback, useMemo, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { useInterval } from '../../../lib/use-interval.ts';
import { AttachmentNotes } from '../attachments/AttachmentNotes.tsx';
import { AttachmentPreview } from '../attachments/AttachmentPreview.tsx';
import { RichTextInput } from '../editor/RichTextInput.tsx';
import { ImageSupportWarning } from '../models/ImageSupportWarningBanner.tsx';
import { ComposerToolbar } from '../toolbar/ComposerToolbar.tsx';
import type { FreeFormInputProps } from './composer-props.ts';
import { FollowUpChips } from './FollowUpChips.tsx';
import { findMentionTokens } from './mention-tokens.ts';
import { useComposer } from './use-composer.ts';

const ROTATION_MS = 8000;

function usePlaceholder(given?: string | string[]): string {
  const { t } = useTranslation();
  const texts = [given ?? t('chat.placeholderStart')].flat();
  const count = texts.length;
  const [turn, setTurn] = useState(0);
  // The step runs from 1 to `count - 1` and so is no multiple of `count`: the next text stands at
  // another index. With three texts, turn 1 and a random 0.7, the step is 1 + 1, and turn 3 shows
  // index 0.
  const anyOther = () => setTurn((last) => last + 1 + Math.floor(Math.random() * (count - 1)));
  // Below two texts there is no other to move to, so no delay is given.
  useInterval(anyOther, count > 1 ? ROTATION_MS : undefined);
  // An empty list makes the index NaN, hence the empty string.
  return texts[turn % count] ?? '';
}

export type { FreeFormInputProps };

/**
 * A collapsed composer takes the strip height even if `compactInputMinHeight` is given.
 */
const FIELD_HEIGHT = 52;
const STRIP_HEIGHT = 36;

/** Where a message is written: text with mentions, files, and the choices that go with it. */
export function FreeFormInput(props: FreeFormInputProps) {
  const { skills, sources, colleagues, disabled = false, isCollapsedInCompact, onRequestExpand } = props;
  const { t } = useTranslation();
  const composer = useComposer(props);
  const { files, menus, settings } = composer;
  const placeholder = usePlaceholder(props.placeholder);
  // Stays the same function until a list changes, so that a turn of the placeholder doesn't hand
  // the field a new one.
  const findTokens = useCallback(
    (text: string) => findMentionTokens(text, { skills, sources, colleagues }),
    [skills, sources, colleagues],
  );
  const attributes = useMemo(
    () => ({
      'aria-label': t('chat.messageInput'),
      'aria-placeholder': placeholder,
      'aria-autocomplete': 'list',
      'aria-controls': menus.listId,
      'aria-activedescendant': menus.activeRowId,
      spellcheck: String(settings.spellCheck),
      dir: 'auto',
    }),
    [t, placeholder, menus.listId, menus.activeRowId, settings.spellCheck],
  );
  const handleFocusChange = (focused: boolean) => {
    // React's focus events bubble, so the wrapper hears those of the field inside it.
    if (focused) settings.refresh();
    else menus.close();
    props.onFocusChange?.(focused);
  };
  return (
    <div
      {...composer.root}
      className={cn(
        'flex min-h-0 flex-col',
        !props.unstyled && 'bg-input ring-line-strong rounded-xl shadow-sm ring-1',
        files.isDragOver && 'bg-accent/6',
      )}
      {...files.dropHandlers}
      onKeyDown={composer.handleButtonKey}
    >
      {files.attachments.some(({ type }) => type === 'image') && <ImageSupportWarning {...props} />}
      <AttachmentPreview
        attachments={files.attachments}
        loadingCount={files.loadingCount}
        disabled={disabled}
        onRemove={(index) => {
          // The preview knows positions, while `takeOff` wants the files themselves.
          void files.takeOff([files.attachments[index]!]);
          composer.goOnWriting();
        }}
      />
      <AttachmentNotes attachments={files.attachments} />
      <FollowUpChips {...props} />
      <div
        className={cn(isCollapsedInCompact && '-mt-1 pb-1.5')}
        onFocus={() => handleFocusChange(true)}
        onBlur={() => handleFocusChange(false)}
        onPointerMove={isCollapsedInCompact ? onRequestExpand : undefined}
        onClick={isCollapsedInCompact ? onRequestExpand : undefined}
      >
        <RichTextInput
          ref={composer.field}
          initialValue={composer.text.initialText}
          placeholder={placeholder}
          minHeight={isCollapsedInCompact ? STRIP_HEIGHT : (props.compactInputMinHeight ?? FIELD_HEIGHT)}
          attributes={attributes}
          disabled={disabled}
          findTokens={findTokens}
          onEdit={composer.handleEdit}
          onKeyDown={composer.handleKeyDown}
          onPasteFiles={files.paste}
          onCaretMove={menus.close}
        />
      </div>
      {menus.menu}
      <ComposerToolbar {...props} composer={composer} />
    </div>
  );
}
