import { describeFailure } from '@velto/shared/i18n/engine-text';
import type { LarkDomain, MessagingTestResult } from '@velto/shared/protocol/messaging';
import { cn, Spinner } from '@velto/ui';
import { Check, X } from 'lucide-react';
import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import { PLATFORMS } from '../../entities/platforms/MessagingPlatformIcon.tsx';
import { SettingsSecretInput } from '../../settings/index.ts';
import { Button } from '../../ui/button.tsx';
import { FormDialog } from '../../ui/form-dialog.tsx';
import { attempt, reasonOf } from '../attempt.ts';
import { BOT_FORMS, EMPTY_FORM, type BotPlatform } from './bot-forms.ts';

interface BotConnectDialogProps {
  platform: BotPlatform;
  /** Changes only the title: stored credentials are never shown. */
  reconfigure?: boolean;
  onClose: () => void;
}

function useBotForm({ platform, onClose }: BotConnectDialogProps) {
  const { t } = useTranslation();
  const form = BOT_FORMS[platform];
  const [values, setValues] = useState(EMPTY_FORM);
  const [result, setResult] = useState<MessagingTestResult>();
  const [running, setRunning] = useState<'test' | 'save'>();
  const trimmed = { ...values, ...Object.fromEntries(form.fields.map(({ name }) => [name, values[name].trim()])) };
  const canTest = !running && form.fields.every(({ name }) => trimmed[name]);

  async function test() {
    setRunning('test');
    setResult(undefined);
    setResult(await form.test(trimmed).catch((failure) => ({ success: false, error: reasonOf(failure) })));
    setRunning(undefined);
  }
  async function save() {
    setRunning('save');
    const saved = t('settings.messaging.saved', { platform: PLATFORMS[platform].name });
    if (await attempt(form.save(trimmed), saved)) onClose();
    setRunning(undefined);
  }
  return { values, setValues, result, running, canTest, canSave: canTest && result?.success === true, test, save };
}

function TestBadge({ result, platform }: { result: MessagingTestResult; platform: BotPlatform }) {
  const { t } = useTranslation();
  const { success, error, said, botUsername, botName } = result;
  const Icon = success ? Check : X;
  const good =
    platform === 'telegram'
      ? t('settings.messaging.telegram.validBot', { username: botUsername ?? botName ?? 'bot' })
      : t('settings.messaging.testOk');
  return (
    <p
      role={success ? 'status' : 'alert'}
      className={cn(
        'flex min-w-0 gap-1.5 text-sm wrap-anywhere',
        success ? 'text-success-ink' : 'text-destructive-ink',
      )}
    >
      <Icon className="mt-0.5 size-3.5 shrink-0" />
      {success ? good : (describeFailure(error, said) ?? t('common.error'))}
    </p>
  );
}

function LarkRegion(props: { value: LarkDomain; disabled: boolean; onChange: (domain: LarkDomain) => void }) {
  const { t } = useTranslation();
  const choice = (domain: LarkDomain, label: string) => (
    <Button
      type="button"
      size="sm"
      variant={props.value === domain ? 'default' : 'outline'}
      aria-pressed={props.value === domain}
      onClick={() => props.onChange(domain)}
    >
      {label}
    </Button>
  );
  return (
    <fieldset disabled={props.disabled} className="flex flex-wrap gap-2">
      <legend className="mb-2 font-medium">{t('settings.messaging.lark.domainLabel')}</legend>
      {choice('lark', t('settings.messaging.lark.domainLark'))}
      {choice('feishu', t('settings.messaging.lark.domainFeishu'))}
    </fieldset>
  );
}

/** Tests a bot's credentials, then saves them. Mounted only while open, so that no secret outlives it. */
export function BotConnectDialog(props: BotConnectDialogProps) {
  const { platform, reconfigure, onClose } = props;
  const { t } = useTranslation();
  const { values, setValues, result, running, canTest, canSave, test, save } = useBotForm(props);
  const isSaving = running === 'save';
  const titleKey = reconfigure ? 'settings.messaging.reconfigureTitle' : 'settings.messaging.connectTitle';
  return (
    <FormDialog
      title={t(titleKey, { platform: PLATFORMS[platform].name })}
      description={t(`settings.messaging.instructions.${platform}`)}
      submitLabel={t('common.save')}
      canSubmit={canSave}
      onSubmit={save}
      onClose={onClose}
      className="max-w-[480px]"
    >
      {platform === 'lark' && (
        <LarkRegion value={values.domain} disabled={isSaving} onChange={(domain) => setValues({ ...values, domain })} />
      )}
      {BOT_FORMS[platform].fields.map(({ name, labelKey, placeholder }) => (
        <SettingsSecretInput
          key={name}
          label={t(labelKey)}
          placeholder={placeholder}
          disabled={isSaving}
          value={values[name]}
          onChange={(text) => setValues({ ...values, [name]: text })}
        />
      ))}
      <div className="flex flex-wrap items-center gap-3">
        <Button type="button" variant="outline" size="sm" disabled={!canTest} onClick={() => void test()}>
          {running === 'test' && <Spinner />}
          {t('settings.messaging.testConnection')}
        </Button>
        {result && <TestBadge result={result} platform={platform} />}
      </div>
    </FormDialog>
  );
}
