import { useEffect } from 'react';
import { beforeClose } from './before-close.ts';
import { useLatest } from './use-latest.ts';

/** Saves what is still being typed when its field goes, or the whole page. Answers whether it is stored. */
export function useLastSave(save: () => boolean | Promise<boolean>): void {
  const latest = useLatest(save);
  useEffect(() => {
    const saveNow = async () => latest()();
    const stopKeeping = beforeClose(saveNow);
    return () => void saveNow().then(stopKeeping, stopKeeping);
  }, [latest]);
}
