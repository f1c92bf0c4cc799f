import type { PermissionMode } from '@velto/shared/permissions/mode-types';
import { cn } from '@velto/ui';
import { useEffect, useLayoutEffect, useRef, useState } from 'react';
import { flushSync } from 'react-dom';
import { bringsText } from '../../lib/focus/aim.ts';
import { dispatchFocusInputEvent } from '../../lib/focus/focus-input.ts';
import { useLatest } from '../../lib/use-latest.ts';
import { FreeFormInput, type FreeFormInputProps } from './composer/FreeFormInput.tsx';
import {
  getStructuredInputMaxHeight,
  type StructuredInputState,
  type StructuredResponse,
} from './requests/structured-input.ts';
import { StructuredInput } from './requests/StructuredInput.tsx';

const TRANSITION = { duration: 250, easing: 'cubic-bezier(0.4, 0, 0.2, 1)' };

/** Were its old room free even for a measurement, a conversation above would fill it and be scrolled off its end. */
function measureInPlace(box: HTMLElement, room: number): number {
  box.style.marginBottom = `${room}px`;
  const { offsetHeight } = box;
  box.style.marginBottom = '';
  return offsetHeight;
}

/** Lets a box glide to its new height when its kind of content changes, and reports every change of that height. */
function useHeightTransition(contentKey: string, onHeightChange?: (delta: number) => void) {
  const box = useRef<HTMLDivElement>(null);
  const height = useRef(0);
  const listener = useLatest(onHeightChange);
  useLayoutEffect(() => {
    const observer = new ResizeObserver(() => {
      const before = height.current;
      height.current = box.current?.offsetHeight ?? 0;
      if (before > 0 && height.current !== before) listener()?.(height.current - before);
    });
    observer.observe(box.current!);
    return () => observer.disconnect();
  }, [listener]);
  useLayoutEffect(() => {
    if (!box.current || height.current === 0 || matchMedia('(prefers-reduced-motion: reduce)').matches)
      return undefined;
    const animation = box.current.animate(
      { height: [`${height.current}px`, `${measureInPlace(box.current, height.current)}px`] },
      TRANSITION,
    );
    return () => animation.cancel();
  }, [contentKey]);
  return box;
}

/** In a mode that asks nothing the frame itself reminds of it. */
const FRAMES: Readonly<Record<PermissionMode, string>> = {
  safe: 'ring-line-strong focus-within:ring-line-focus',
  ask: 'ring-line-strong focus-within:ring-line-focus',
  'allow-all': 'ring-accent/45 focus-within:ring-accent/75',
};

export interface InputContainerProps extends FreeFormInputProps {
  structuredInput?: StructuredInputState;
  onStructuredResponse?: (response: StructuredResponse) => void;
  onAnimatedHeightChange?: (delta: number) => void;
  /** Tells one request from the next, so that each gets a fresh card. */
  requestKey?: string;
}

function useStructuredMaxHeight(): number {
  const [height, setHeight] = useState(() => getStructuredInputMaxHeight(window.innerHeight));
  useEffect(() => {
    const update = () => setHeight(getStructuredInputMaxHeight(window.innerHeight));
    window.addEventListener('resize', update);
    return () => window.removeEventListener('resize', update);
  }, []);
  return height;
}

/** Space on a button presses it, and a card's own fields keep their keys. */
function isMeantForDraft(event: React.KeyboardEvent): boolean {
  const { key, ctrlKey, metaKey, target } = event;
  if (!bringsText(event) && (key.length !== 1 || ctrlKey || metaKey)) return false;
  return !(target as Element).closest(
    key === ' ' ? 'input, textarea, select, button, summary' : 'input, textarea, select',
  );
}

/** One box for all that the user enters: the composer, or what an agent waits for. */
export function InputContainer(props: InputContainerProps) {
  const { structuredInput, onStructuredResponse, onAnimatedHeightChange, requestKey, ...composer } = props;
  const maxHeight = useStructuredMaxHeight();
  const { isFocusedPanel = false, permissionMode = 'ask', compactMode, isProcessing } = props;
  const isAsking = structuredInput !== undefined;
  // Who is in the middle of a sentence keeps the composer, below the card.
  const [isWriting, setWriting] = useState(Boolean(props.initialValue ?? props.inputValue));
  const handleInputChange = (text: string) => {
    setWriting(text !== '' || (isAsking && isWriting));
    props.onInputChange?.(text);
  };
  // Where space is scarce the answer gets it, until the user turns to the composer again.
  const [isExpanded, setExpanded] = useState(false);
  // The character of a key goes to whatever has the focus when its handler returns.
  const showComposer = () => flushSync(() => (isAsking ? setWriting(true) : setExpanded(true)));
  const passKeyToDraft = (event: React.KeyboardEvent) => {
    if (!isMeantForDraft(event)) return;
    showComposer();
    dispatchFocusInputEvent();
  };
  if (isExpanded && !isProcessing) setExpanded(false);
  const isCollapsed = Boolean(compactMode && isProcessing) && !isExpanded && !isWriting;
  const isHidden = isAsking && !isWriting;
  const [wasHidden, setWasHidden] = useState(false);
  if (isHidden && !wasHidden) setWasHidden(true);
  const box = useHeightTransition(`${structuredInput?.type}:${isCollapsed}`, onAnimatedHeightChange);
  const wasAsking = useRef(isAsking);
  // Before the next key.
  useLayoutEffect(() => {
    // The card had the focus, and went with it.
    const isFocusLost = wasAsking.current && !isAsking && document.activeElement === document.body;
    wasAsking.current = isAsking;
    if (isFocusLost && isFocusedPanel) dispatchFocusInputEvent();
  }, [isAsking, isFocusedPanel]);
  return (
    <div
      ref={box}
      data-composer={props.sessionId}
      className={cn(
        'bg-input relative flex flex-col overflow-hidden rounded-xl shadow-sm ring-1 transition-shadow duration-150',
        structuredInput ? 'ring-info/45' : FRAMES[permissionMode],
        isFocusedPanel && !isAsking && 'in-data-dragged-files:ring-accent! in-data-dragged-files:ring-2',
      )}
    >
      {structuredInput && (
        <div
          key={requestKey}
          className="flex min-h-0 animate-[fade-in_0.2s] flex-col"
          // A frame that is lower than the window tells how much room it has.
          style={{ maxHeight: `min(${maxHeight}px, var(--request-max-height, 100vh))` }}
          onKeyDown={passKeyToDraft}
        >
          <StructuredInput
            state={structuredInput}
            takesFocus={isFocusedPanel && !isWriting}
            onResponse={(response) => onStructuredResponse?.(response)}
          />
        </div>
      )}
      {/* Kept while a request stands in its place, with the text and the files it holds. */}
      <div hidden={isHidden} data-returning={wasHidden || undefined} className={cn(isAsking && 'border-line border-t')}>
        <FreeFormInput
          {...composer}
          unstyled
          isCollapsedInCompact={isCollapsed}
          onRequestExpand={showComposer}
          onInputChange={handleInputChange}
        />
      </div>
    </div>
  );
}
