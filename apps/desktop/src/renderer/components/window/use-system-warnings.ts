import { translateEngineText } from '@velto/shared/i18n/engine-text';
import type { TFunction } from 'i18next';
import { useEffect } from 'react';
import { useTranslation } from 'react-i18next';
import type { SystemWarnings } from '../../../transport/client-api.ts';
import { desktopApi } from '../../lib/desktop-api.ts';
import { reportError } from '../../lib/error-reporter.ts';
import { get, KEYS, set } from '../../lib/storage.ts';
import { toast } from '../ui/toaster.tsx';

const LATE_MS = 5000;
const VCREDIST_URL = 'https://aka.ms/vs/17/release/vc_redist.x64.exe';

interface Notice {
  /** What the user has closed once doesn't come again; a notice without an id comes at every start. */
  id?: string;
  title: string;
  description: string;
  action?: { label: string; run: () => Promise<unknown> };
}

/** What is said of a file by what its mistake spoils. */
const SLIPS = {
  rules: 'toast.fileSlipRules',
  automations: 'toast.fileSlipAutomations',
  some: 'toast.fileSlipSome',
  copies: 'toast.otherVersionsDesc',
} as const;

function listNotices(warnings: SystemWarnings, t: TFunction): Notice[] {
  const { setAsideFiles, sharingProblem, vcredistMissing, downloadUrl = VCREDIST_URL } = warnings;
  const notices: Notice[] = setAsideFiles.map(({ path, copy, backup }) => {
    const name = path.split(/[\\/]/).at(-1);
    const used = backup?.split(/[\\/]/).at(-1);
    return {
      id: copy,
      title: t('toast.fileReplaced', { name }),
      description: used
        ? t('toast.fileRestoredDesc', { name, copy, used })
        : t('toast.fileReplacedDesc', { name, copy }),
      action: { label: t('toast.showCopy'), run: () => desktopApi().showInFolder(copy) },
    };
  });
  for (const path of warnings.passedOverFiles ?? []) {
    notices.push({
      title: t('toast.filePassedOver', { name: path.split(/[\\/]/).slice(-2).join('/') }),
      description: t('toast.filePassedOverDesc', { path }),
      action: { label: t('toast.showFile'), run: () => desktopApi().showInFolder(path) },
    });
  }
  for (const { path, spoils, names } of warnings.fileSlips ?? []) {
    const isCopy = spoils === 'copies';
    notices.push({
      ...(isCopy && { id: path }),
      title: isCopy ? t('toast.otherVersions') : t('toast.fileSlip', { name: path.split(/[\\/]/).slice(-2).join('/') }),
      description: t(SLIPS[spoils], { path, names }),
      action: { label: t('toast.showFile'), run: () => desktopApi().showInFolder(path) },
    });
  }
  if (sharingProblem) {
    notices.push({
      id: `${sharingProblem.since}`,
      title: t('toast.notShared'),
      description: translateEngineText(sharingProblem.message),
    });
  }
  if (vcredistMissing) {
    notices.push({
      title: t('toast.vcRedistNotFound'),
      description: t('toast.vcRedistNotFoundDesc'),
      action: { label: t('toast.install'), run: () => desktopApi().openUrl(downloadUrl) },
    });
  }
  return notices;
}

const readSeen = () => get<string[]>(KEYS.seenWarnings, []);

/** Tells what went wrong outside of any chat, until the user has taken note of it. */
export function useSystemWarnings(): void {
  const { t } = useTranslation();
  useEffect(() => {
    const closed = new Set<string>();
    const show = ({ id, title, description, action }: Notice) => {
      if (id ? readSeen().includes(id) : closed.has(title)) return;
      toast.warning(title, {
        // Also when the effect runs again, as for a change of language.
        id: id ?? title,
        description,
        duration: 0,
        ...(action && { action: { label: action.label, onClick: () => void action.run().catch(reportError) } }),
        onClose: () => (id ? set(KEYS.seenWarnings, [...readSeen(), id].slice(-20)) : closed.add(title)),
      });
    };
    const ask = () =>
      void desktopApi()
        .getSystemWarnings()
        .then((warnings) => listNotices(warnings, t).forEach(show), reportError);
    ask();
    // Some files are first read a moment after the start.
    const timer = setTimeout(ask, LATE_MS);
    // A file that its user damaged in an editor is replaced when a setting is saved later.
    window.addEventListener('focus', ask);
    return () => {
      clearTimeout(timer);
      window.removeEventListener('focus', ask);
    };
  }, [t]);
}
