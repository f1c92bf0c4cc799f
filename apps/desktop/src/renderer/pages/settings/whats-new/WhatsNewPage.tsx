/*
 * Shows the release notes of one version at a time, with a switch between the newest entries of
 * the text. The notes arrive as one string, which is parsed again on each render. The only state
 * here is the chosen position in the resulting list, and the heading, the switch and the Markdown
 * body all follow from it.
 */
import { Markdown } from '@velto/ui';
import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import { SettingsPage, SettingsSegmentedControl } from '../../../components/settings/index.ts';
import { useAppShellContext } from '../../../context/AppShellContext.tsx';
import { useSetting } from '../../../hooks/use-setting.ts';
import { desktopApi } from '../../../lib/desktop-api.ts';
import { parseReleases } from './releases.ts';

const RECENT_VERSIONS = 3;

export function WhatsNewPage() {
  const { t } = useTranslation();
  const { onOpenUrl } = useAppShellContext();
  const notes = useSetting({ initial: '', read: desktopApi().getReleaseNotes });
  // A position in the list, kept as text because the options' values are strings. '0' is the first
  // release in the notes.
  const [chosen, choose] = useState('0');
  // Releases without a body are already gone here, so they don't use up one of the three places.
  const releases = parseReleases(notes.value).slice(0, RECENT_VERSIONS);
  // Undefined when the notes are empty, which leads to the "no notes" text below.
  const release = releases[Number(chosen)];
  // The position identifies an option, as the version may be empty and so need not be unique.
  const options = releases.map(({ version }, index) => ({ value: String(index), label: version }));
  return (
    <SettingsPage id="whatsNew" isText needs={[notes]}>
      {release ? (
        <article className="mx-auto w-full max-w-[600px] px-1">
          <header className="border-line mb-6 flex flex-col items-start gap-2 border-b pb-6">
            {release.version && (
              <h2 className="text-[44px] leading-none font-semibold tracking-tight">{release.version}</h2>
            )}
            {release.title && <p className="text-muted max-w-[46ch] text-[15px]">{release.title}</p>}
            {releases.length > 1 && (
              <SettingsSegmentedControl
                size="sm"
                className="mt-2"
                ariaLabel={t('settings.app.version')}
                value={chosen}
                onValueChange={choose}
                options={options}
              />
            )}
          </header>
          <Markdown mode="full" onUrlClick={onOpenUrl}>
            {release.body}
          </Markdown>
        </article>
      ) : (
        <p className="text-faint py-16 text-center">{t('air.app.noNotes')}</p>
      )}
    </SettingsPage>
  );
}
