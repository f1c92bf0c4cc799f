import { useCallback, useEffect, useState } from 'react';
import { useAction } from '../../actions/registry.tsx';
import { findFocusedField } from '../../lib/focus/aim.ts';
import { hasOpenOverlay } from '../../lib/focus/overlays.ts';

const ARMED_MS = 2000;

/** The first Escape only says what a second one would do: stop the agent. */
export function useEscapeInterrupt(isEnabled: boolean, onInterrupt: () => void): boolean {
  const [isArmed, setArmed] = useState(false);
  useEffect(() => {
    if (!isArmed) return undefined;
    const timer = setTimeout(() => setArmed(false), ARMED_MS);
    return () => clearTimeout(timer);
  }, [isArmed]);
  const press = useCallback(() => {
    if (isArmed) onInterrupt();
    setArmed(!isArmed);
  }, [isArmed, onInterrupt]);
  // The search beside the chat closes by this key, and a second press would stop the agent.
  const isElsewhere = () => findFocusedField()?.closest('[data-panel-role=content]') === null;
  useAction('chat.stopProcessing', press, { enabled: () => isEnabled && !hasOpenOverlay() && !isElsewhere() });
  return isArmed && isEnabled;
}
