import { useCallback, useEffect, useState } from 'react';
import { useAction } from '../../actions/registry.tsx';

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
  useAction('chat.stopProcessing', press, { enabled: () => isEnabled });
  return isArmed && isEnabled;
}
