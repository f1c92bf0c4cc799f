/*
 * Asks the desktop API for startup problems when the component mounts and shows each as a warning
 * toast, unless its id is already in the stored list of seen ones.
 */
import { useEffect } from 'react';
import { useTranslation } from 'react-i18next';
import { toast } from '../components/ui/toaster.tsx';
import { desktopApi } from '../lib/desktop-api.ts';
import { get, KEYS, set } from '../lib/storage.ts';

/** Tells what went wrong while the application started, in one window and once. */
export function useSystemWarnings(): void {
  const { t } = useTranslation();
  useEffect(() => {
    const showOnce = (id: string, title: string, description: string) => {
      // Read anew for each warning, because the one before it in the loop may just have added its
      // id.
      const seen = get<string[]>(KEYS.seenWarnings, []);
      if (seen.includes(id)) return;
      // Keeps the 20 newest ids; a 21st pushes out the oldest.
      set(KEYS.seenWarnings, [...seen, id].slice(-20));
      toast.warning(title, { description, duration: 0 });
    };
    desktopApi()
      .getSystemWarnings()
      .then(({ setAsideFiles, sharingProblem }) => {
        for (const { path, copy } of setAsideFiles) {
          // Splits at both kinds of slash, so Windows paths give a file name too.
          const name = path.split(/[\\/]/).at(-1);
          showOnce(copy, t('toast.fileReplaced', { name }), t('toast.fileReplacedDesc', { copy }));
        }
        if (sharingProblem) showOnce(`${sharingProblem.since}`, t('toast.notShared'), sharingProblem.message);
      })
      .catch(() => undefined);
  }, [t]);
}
