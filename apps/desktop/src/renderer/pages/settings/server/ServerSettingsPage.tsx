/*
 * Edits the settings for sharing this app's server and shows how the running server stands. Two
 * things are read separately: the stored configuration, which feeds an editable draft, and the
 * live status, which feeds the notices and the address rows. Edits stay in the draft until the
 * form is submitted, then they are checked, written and confirmed with a toast. Since a new
 * configuration may need a restart, draft and status can disagree for a while, and the parts below
 * take care which of the two they follow.
 */
import type { ServerStatus } from '@velto/shared/protocol/host';
import { RotateCw, TriangleAlert } from 'lucide-react';
import { useState, type FormEvent } from 'react';
import { useTranslation } from 'react-i18next';
import { Info_Alert } from '../../../components/info/Info_Alert.tsx';
import {
  SettingsCard,
  SettingsInputRow,
  SettingsPage,
  SettingsSection,
  SettingsToggle,
} from '../../../components/settings/index.ts';
import { Button } from '../../../components/ui/button.tsx';
import { showFailure } from '../../../components/ui/show-failure.ts';
import { toast } from '../../../components/ui/toaster.tsx';
import { useSetting } from '../../../hooks/use-setting.ts';
import { desktopApi } from '../../../lib/desktop-api.ts';
import { FormFooter } from '../FormFooter.tsx';
import { useDraft } from '../use-draft.ts';
import { configToForm, DEFAULT_PORT, findServerFormError, formToConfig, type ServerFormState } from './server-form.ts';
import { CopyRow, FileRow } from './server-rows.tsx';

/**
 * Both notices can show at once, as they test separate fields. The restart button sits inside the
 * page's form, so it needs its explicit type: a button without one would submit the draft.
 */
function Notices({ status }: { status: ServerStatus }) {
  const { t } = useTranslation();
  return (
    <>
      {status.problem && (
        <Info_Alert variant="error" icon={<TriangleAlert />}>
          <Info_Alert.Title>{t('toast.notShared')}</Info_Alert.Title>
          <Info_Alert.Description>{status.problem}</Info_Alert.Description>
        </Info_Alert>
      )}
      {status.needsRestart && (
        <Info_Alert variant="info" inline icon={<RotateCw />} className="items-center">
          <div className="flex flex-wrap items-center justify-between gap-2">
            {t('settings.server.restartRequired')}
            <Button
              type="button"
              variant="outline"
              size="sm"
              onClick={() => void desktopApi().relaunchApp().catch(showFailure)}
            >
              {t('settings.server.restartNow')}
            </Button>
          </div>
        </Info_Alert>
      )}
    </>
  );
}

interface ConnectionProps {
  form: ServerFormState;
  status: ServerStatus | null;
  onChange: (changes: Partial<ServerFormState>) => void;
}

/**
 * The toggle in the draft hides the URL and the token at once, even before saving. A status that
 * hasn't arrived passes the host test, as undefined differs from the address, but shared is then
 * null anyway and the rows stay away. The TLS warning appears unless both the certificate and the
 * key are set, so one without the other counts as none, and the status merely picks its wording.
 */
function Connection({ form, status, onChange }: ConnectionProps) {
  const { t } = useTranslation();
  // Until the restart the private server runs, whose address and token are of no use on another machine.
  const shared = form.enabled && status?.host !== '127.0.0.1' ? status : null;
  return (
    <SettingsSection title={t('settings.server.connectionSection')}>
      <SettingsCard>
        <SettingsInputRow
          label={t('settings.server.port')}
          placeholder={String(DEFAULT_PORT)}
          value={form.port}
          onChange={(port) => onChange({ port })}
        />
        {shared && <CopyRow label={t('common.url')} value={shared.url} />}
        {shared && <CopyRow label={t('settings.server.token')} value={shared.token} isSecret />}
        <FileRow
          label={t('settings.server.certificate')}
          path={form.tlsCertPath}
          onChange={(tlsCertPath) => onChange({ tlsCertPath })}
        />
        <FileRow
          label={t('settings.server.privateKey')}
          path={form.tlsKeyPath}
          onChange={(tlsKeyPath) => onChange({ tlsKeyPath })}
        />
      </SettingsCard>
      {form.enabled && !(form.tlsCertPath && form.tlsKeyPath) && (
        <Info_Alert icon={<TriangleAlert />}>
          {t(status?.insecureWarning ? 'settings.server.insecureWarning' : 'settings.server.noTlsWarning')}
        </Info_Alert>
      )}
    </SettingsSection>
  );
}

export function ServerSettingsPage() {
  const { t } = useTranslation();
  const api = desktopApi();
  const status = useSetting<ServerStatus | null>({ initial: null, read: api.getServerStatus });
  // Kept in the shape of the form, not of the configuration, so that the stored value can serve
  // directly as the base of the draft. The conversion happens at the two edges, configToForm after
  // reading and formToConfig before writing.
  const saved = useSetting({
    initial: configToForm({ enabled: false, port: DEFAULT_PORT }),
    read: () => api.getServerConfig().then(configToForm),
    write: (form) => api.setServerConfig(formToConfig(form)),
  });
  const { form, change, reset, save, isDirty, isSaving } = useDraft('server', saved.value);
  const [showsError, setShowsError] = useState(false);
  // Worked out at each render from the draft, so a message that is already showing changes or goes
  // away while the user types.
  const errorKey = findServerFormError(form);
  // The result tells save whether the draft was stored. The toast depends on it too, so a failed
  // write isn't confirmed.
  const write = async () => {
    const isSaved = await saved.set(form);
    if (isSaved) toast.success(t('settings.server.saved'));
    return isSaved;
  };
  // Without preventDefault the browser would submit the form itself and load the page anew. An
  // error stays hidden until the first attempt to submit. After a failed attempt showsError stays
  // true, so correcting the port and then spoiling it again shows the message at once, until a
  // valid submit resets it.
  const submit = (event: FormEvent) => {
    event.preventDefault();
    setShowsError(Boolean(errorKey));
    if (!errorKey) void save(write);
  };
  // The connection section looks at both the draft and the stored value, so it stays in place when
  // the toggle is switched off but not yet saved. The footer remains while a save runs, even if
  // the draft no longer counts as dirty.
  return (
    <SettingsPage id="server" needs={[saved, status]}>
      <form className="flex flex-col gap-8" onSubmit={submit}>
        <SettingsSection title={t('settings.server.remoteAccess')}>
          <SettingsCard>
            <SettingsToggle
              label={t('settings.server.enableServerMode')}
              description={t('settings.server.allowRemoteConnections')}
              checked={form.enabled}
              onCheckedChange={(enabled) => change({ enabled })}
            />
          </SettingsCard>
          {status.value && <Notices status={status.value} />}
        </SettingsSection>
        {(form.enabled || saved.value.enabled) && <Connection form={form} status={status.value} onChange={change} />}
        {(isDirty || isSaving) && (
          <SettingsCard className="sticky bottom-6">
            <FormFooter isSaving={isSaving} error={showsError && errorKey ? t(errorKey) : undefined} onReset={reset} />
          </SettingsCard>
        )}
      </form>
    </SettingsPage>
  );
}
