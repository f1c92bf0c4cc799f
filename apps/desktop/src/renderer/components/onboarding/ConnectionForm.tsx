import type { LlmConnectionWithStatus } from '@velto/shared/config/llm-connections';
import { describeFailure } from '@velto/shared/i18n/engine-text';
import { cn, Spinner } from '@velto/ui';
import { ChevronRight } from 'lucide-react';
import { useId, useRef, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { desktopApi } from '../../lib/desktop-api.ts';
import { Button } from '../ui/button.tsx';
import { Input, Label } from '../ui/input.tsx';
import { SecretInput } from '../ui/secret-input.tsx';
import {
  fromConnection,
  isComplete,
  toConnectionSetup,
  toConnectionTest,
  type ConnectionFormValues,
} from './connection-setup.ts';

interface ConnectionFormProps {
  /** The connection to sign in again; a new one when absent. */
  connection?: LlmConnectionWithStatus;
  onConnected: () => Promise<void> | void;
}

/** The key and the address of a model service. They are tried before they are stored. */
export function ConnectionForm({ connection, onConnected }: ConnectionFormProps) {
  const { t } = useTranslation();
  const id = useId();
  const keyField = useRef<HTMLInputElement>(null);
  const [values, setValues] = useState(() => fromConnection(connection));
  const [showsEndpoint, setShowsEndpoint] = useState(values.baseUrl !== '');
  const [isBusy, setBusy] = useState(false);
  const [error, setError] = useState<string>();
  const canSubmit = isComplete(values);
  const field = (name: keyof ConnectionFormValues) => ({
    id: id + name,
    value: values[name],
    autoComplete: 'off',
    spellCheck: false,
    onChange: (event: React.ChangeEvent<HTMLInputElement>) => {
      setError(undefined);
      setValues({ ...values, [name]: event.target.value });
    },
  });
  const connect = async (event: React.FormEvent) => {
    event.preventDefault();
    if (!canSubmit || isBusy) return;
    setBusy(true);
    setError(undefined);
    try {
      const test = await desktopApi().testLlmConnectionSetup(toConnectionTest(values));
      if (!test.success) throw new Error(test.error);
      const result = await desktopApi().setupLlmConnection(toConnectionSetup(values, connection?.slug));
      if (!result.success) throw new Error(result.error);
      await onConnected();
    } catch (failure) {
      setError(describeFailure(failure) ?? t('onboarding.connectFailed'));
      keyField.current?.focus();
    }
    setBusy(false);
  };
  return (
    <form className="flex w-full flex-col" onSubmit={(event) => void connect(event)}>
      <Label htmlFor={`${id}apiKey`} className="mb-1.5">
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
  );
}
