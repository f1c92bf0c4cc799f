import type { LlmConnectionSetup } from '@velto/shared/protocol/llm-connections';
import { cn, Spinner, VeltoMark } from '@velto/ui';
import { ChevronRight } from 'lucide-react';
import { useId, useRef, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { desktopApi } from '../../lib/desktop-api.ts';
import { Button } from '../ui/button.tsx';
import { Input, Label } from '../ui/input.tsx';
import { SecretInput } from '../ui/secret-input.tsx';

interface ApiKeyForm {
  apiKey: string;
  baseUrl: string;
  model: string;
}

export function toConnectionSetup({ apiKey, baseUrl, model }: ApiKeyForm): LlmConnectionSetup {
  const [url, name] = [baseUrl.trim(), model.trim()];
  return {
    slug: 'anthropic-api',
    credential: apiKey.trim(),
    baseUrl: url || null,
    ...(url && name && { models: [name], defaultModel: name, customEndpoint: { api: 'anthropic-messages' as const } }),
  };
}

function isLocalAddress(address: string): boolean {
  const host = URL.parse(address.trim())?.hostname;
  return host === 'localhost' || host === '127.0.0.1' || host === '[::1]';
}

/** Asks for what an agent needs to work, on a machine that has no connection to a model yet. */
export function ApiKeyScreen({ onConnected }: { onConnected: () => Promise<void> }) {
  const { t } = useTranslation();
  const id = useId();
  const keyField = useRef<HTMLInputElement>(null);
  const [form, setForm] = useState<ApiKeyForm>({ apiKey: '', baseUrl: '', model: '' });
  const [showsEndpoint, setShowsEndpoint] = useState(false);
  const [isBusy, setBusy] = useState(false);
  const [error, setError] = useState<string>();
  const canSubmit = form.apiKey.trim() !== '' || isLocalAddress(form.baseUrl);
  const field = (name: keyof ApiKeyForm) => ({
    id: id + name,
    value: form[name],
    autoComplete: 'off',
    spellCheck: false,
    onChange: (event: React.ChangeEvent<HTMLInputElement>) => {
      setError(undefined);
      setForm({ ...form, [name]: event.target.value });
    },
  });
  const connect = async (event: React.FormEvent) => {
    event.preventDefault();
    if (!canSubmit || isBusy) return;
    setBusy(true);
    setError(undefined);
    try {
      const result = await desktopApi().setupLlmConnection(toConnectionSetup(form));
      if (!result.success) throw new Error(result.error);
      await onConnected();
    } catch (failure) {
      setError((failure instanceof Error && failure.message) || t('onboarding.connectFailed'));
      keyField.current?.focus();
    }
    setBusy(false);
  };
  return (
    <main className="flex h-full overflow-y-auto p-6">
      <form className="m-auto flex w-full max-w-[380px] flex-col pb-[8vh]" onSubmit={(event) => void connect(event)}>
        <VeltoMark className="size-8" />
        <h1 className="mt-6 text-xl font-semibold tracking-[-0.015em]">{t('onboarding.title')}</h1>
        <p className="text-muted mt-1.5 text-md text-pretty">{t('onboarding.description')}</p>

        <Label htmlFor={`${id}apiKey`} className="mt-7 mb-1.5">
          {t('onboarding.apiKey')}
        </Label>
        <SecretInput
          {...field('apiKey')}
          ref={keyField}
          autoFocus
          placeholder="sk-ant-…"
          aria-invalid={error !== undefined}
          aria-describedby={error ? `${id}error` : `${id}hint`}
          className="h-10 font-mono text-[12.5px]"
        />
        <p id={`${id}hint`} className="text-faint mt-1.5 text-sm">
          {t('onboarding.keyHint')}
        </p>

        <button
          type="button"
          aria-expanded={showsEndpoint}
          className="text-muted hover:text-foreground mt-4 flex items-center gap-1 self-start rounded-sm"
          onClick={() => setShowsEndpoint(!showsEndpoint)}
        >
          <ChevronRight className={cn('size-3.5 transition-transform duration-150', showsEndpoint && 'rotate-90')} />
          {t('onboarding.customEndpoint')}
        </button>
        {showsEndpoint && (
          <div className="mt-3 flex flex-col gap-1.5">
            <Label htmlFor={`${id}baseUrl`}>{t('onboarding.baseUrl')}</Label>
            <Input {...field('baseUrl')} type="url" placeholder="https://api.example.com" />
            <Label htmlFor={`${id}model`} className="mt-2">
              {t('onboarding.model')}
            </Label>
            <Input {...field('model')} placeholder={t('onboarding.modelPlaceholder')} />
          </div>
        )}

        {error && (
          <p id={`${id}error`} role="alert" className="text-destructive-ink mt-4 [overflow-wrap:anywhere]">
            {error}
          </p>
        )}
        <Button type="submit" size="lg" className="mt-6" disabled={!canSubmit || isBusy}>
          {isBusy && <Spinner />}
          {t(isBusy ? 'onboarding.connecting' : 'onboarding.connect')}
        </Button>
      </form>
    </main>
  );
}
