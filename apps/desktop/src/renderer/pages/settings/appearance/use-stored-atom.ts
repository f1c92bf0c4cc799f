import { useAtom, type WritableAtom } from 'jotai';
import { showSettingFailure } from '../../../hooks/use-setting.ts';

/** A setting in the browser's store. When that is full the old value comes back, and the user is told. */
export function useStoredAtom<Value>(stored: WritableAtom<Value, [NoInfer<Value>], void>) {
  const [value, write] = useAtom(stored);
  const set = (next: Value) => {
    try {
      write(next);
    } catch (failure) {
      showSettingFailure(failure);
      try {
        write(value);
      } catch {
        // The atom takes a value before it stores it, so the old one shows either way.
      }
    }
  };
  return [value, set] as const;
}
