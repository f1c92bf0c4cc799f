/*
 * The settings page for a workspace's session statuses: an explanation and a list of rows that
 * can't be changed in place. Two hooks feed it: one gives the statuses to show, the other the
 * state of their loading. Changes go through the EditAction in the section's header.
 */
import { Lock } from 'lucide-react';
import { useTranslation } from 'react-i18next';
import {
  StatusMark,
  useSessionStatuses,
  useStatusLabel,
  type SessionStatus,
} from '../../../components/entities/statuses/session-status.tsx';
import { Info_Badge } from '../../../components/info/Info_Badge.tsx';
import { SettingsCardSection, SettingsPage } from '../../../components/settings/index.ts';
import { useActiveWorkspace } from '../../../context/AppShellContext.tsx';
import { useStatuses } from '../../../hooks/use-workspace-entities.ts';
import { EditAction } from '../EditAction.tsx';
import { AboutSection } from './AboutSection.tsx';
import { loadOf } from './list-load.ts';

/**
 * Each category other than "closed" is shown as open. The lock's column is there even for a status
 * that isn't fixed, so that the categories line up from row to row.
 */
function StatusRow({ status }: { status: SessionStatus }) {
  const { t } = useTranslation();
  const labelOf = useStatusLabel();
  return (
    <div className="flex min-h-11 items-center gap-2.5 px-4 py-2">
      <StatusMark status={status} />
      <span className="min-w-0 flex-1 font-medium wrap-anywhere">{labelOf(status)}</span>
      {status.isDefault && <Info_Badge>{t('settings.statuses.default')}</Info_Badge>}
      <span className="text-faint text-sm">
        {t(status.category === 'closed' ? 'settings.statuses.categoryClosed' : 'settings.statuses.categoryOpen')}
      </span>
      <span className="text-faint w-3.5 shrink-0">
        {status.isFixed && <Lock role="img" aria-label={t('settings.statuses.fixed')} className="size-3.5" />}
      </span>
    </div>
  );
}

export function StatusesSettingsPage() {
  const { t } = useTranslation();
  const workspace = useActiveWorkspace();
  // Used only for loading, error and refresh; the rows come from the next hook.
  const list = useStatuses(workspace?.id);
  const statuses = useSessionStatuses();
  // Once there are statuses, loadOf gives an empty list and the page waits for nothing. While
  // there are none, it gets the load state, with refresh as its way to try again.
  return (
    <SettingsPage id="statuses" needs={loadOf(statuses, list)}>
      <AboutSection
        feature="statuses"
        title={t('settings.statuses.aboutStatuses')}
        paragraphs={[t('settings.statuses.aboutText1'), t('settings.statuses.aboutText2')]}
      />
      <SettingsCardSection
        title={t('settings.statuses.workflowStates')}
        description={t('settings.statuses.workflowStatesDesc')}
        action={<EditAction kind="edit-statuses" path={workspace} />}
      >
        {statuses.map((status) => (
          <StatusRow key={status.id} status={status} />
        ))}
        {statuses.length === 0 && (
          <p className="text-muted px-4 py-8 text-center">{t('settings.statuses.noStatuses')}</p>
        )}
      </SettingsCardSection>
    </SettingsPage>
  );
}
