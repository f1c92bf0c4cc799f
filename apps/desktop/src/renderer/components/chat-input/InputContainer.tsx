import type { PermissionMode } from '@velto/shared/permissions/mode-types';
import { cn } from '@velto/ui';
import { useEffect, useRef, useState } from 'react';
import { dispatchFocusInputEvent } from '../../lib/focus-input.ts';
import { FreeFormInput, type FreeFormInputProps } from './composer/FreeFormInput.tsx';
import {
  getStructuredInputMaxHeight,
  type StructuredInputState,
  type StructuredResponse,
} from './requests/structured-input.ts';
import { StructuredInput } from './requests/StructuredInput.tsx';

/** In a mode that asks nothing the frame itself reminds of it. */
const FRAMES: Readonly<Record<PermissionMode, string>> = {
  safe: 'ring-line-strong focus-within:ring-line-focus',
  ask: 'ring-line-strong focus-within:ring-line-focus',
  'allow-all': 'ring-accent/45 focus-within:ring-accent/75',
};

interface InputContainerProps extends FreeFormInputProps {
  permissionMode: PermissionMode;
  structuredInput?: StructuredInputState;
  onStructuredResponse: (response: StructuredResponse) => void;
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

/** One box for all that the user enters: the composer, or what an agent waits for. */
export function InputContainer(props: InputContainerProps) {
  const { permissionMode, structuredInput, onStructuredResponse, requestKey, ...composer } = props;
  const maxHeight = useStructuredMaxHeight();
  const { isFocusedPanel } = props;
  const isAsking = structuredInput !== undefined;
  const wasAsking = useRef(isAsking);
  useEffect(() => {
    // The card had the focus, and went with it.
    const isFocusLost = wasAsking.current && !isAsking && document.activeElement === document.body;
    wasAsking.current = isAsking;
    if (isFocusLost && isFocusedPanel) dispatchFocusInputEvent();
  }, [isAsking, isFocusedPanel]);
  return (
    <div
      className={cn(
        'bg-input relative flex flex-col overflow-hidden rounded-xl shadow-sm ring-1 transition-shadow duration-150',
        structuredInput ? 'ring-info/45' : FRAMES[permissionMode],
        isFocusedPanel && !isAsking && 'in-data-dragged-files:ring-accent! in-data-dragged-files:ring-2',
      )}
      style={structuredInput && { maxHeight }}
    >
      {structuredInput && (
        <div key={requestKey} className="flex min-h-0 animate-[fade-in_0.2s] flex-col">
          <StructuredInput
            state={structuredInput}
            takesFocus={props.isFocusedPanel}
            onResponse={onStructuredResponse}
          />
        </div>
      )}
      {/* Kept while a request stands in its place, with the text and the files it holds. */}
      <div hidden={isAsking}>
        <FreeFormInput {...composer} />
      </div>
    </div>
  );
}
