import { useAppShellContext } from '../../../context/AppShellContext.tsx';
import { showSettingFailure } from '../../../hooks/use-setting.ts';
import { throwIfRefused } from '../../../lib/throw-if-refused.ts';

/** Waits for a change to a connection, then lists them again. */
export function useConnectionChange() {
  const { refreshLlmConnections } = useAppShellContext();
  const apply = (call: Promise<unknown>) => call.then(throwIfRefused).finally(refreshLlmConnections);
  return { apply, change: (call: Promise<unknown>) => void apply(call).catch(showSettingFailure) };
}
