/*
 * Turns the state of a test run into one alert, or into nothing while no test has been started.
 */
import { Spinner } from '@velto/ui';
import { CircleCheck, CircleX } from 'lucide-react';
import { useTranslation } from 'react-i18next';
import type { TestResult } from '../../../lib/automations/types.ts';
import { Info_Alert } from '../../info/Info_Alert.tsx';

export function AutomationTestPanel({ result: { state, isOngoing, duration, stderr } }: { result: TestResult }) {
  const { t } = useTranslation();
  // Lets the caller mount the panel for whatever result it holds, without checking the state
  // first.
  if (state === 'idle') return null;
  if (state === 'running')
    return (
      <Info_Alert role="status" icon={<Spinner />}>
        {t('automations.testRunning')}
      </Info_Alert>
    );
  // An ongoing run is reported as started, not as passed. The duration is compared with undefined
  // so that a run of 0 still shows "0ms".
  if (state === 'success') {
    return (
      <Info_Alert role="status" variant="success" icon={<CircleCheck />}>
        <Info_Alert.Title>{t(isOngoing ? 'automations.testStarted' : 'automations.testPassed')}</Info_Alert.Title>
        {duration !== undefined && <span className="text-muted ml-2 text-sm">{duration}ms</span>}
      </Info_Alert>
    );
  }
  // Whatever state is left counts as a failure, so a state added to the type would appear here
  // until it gets its own branch. Empty stderr leaves just the title.
  return (
    <Info_Alert role="alert" variant="error" icon={<CircleX />}>
      <Info_Alert.Title>{t('automations.testFailed')}</Info_Alert.Title>
      {stderr && <pre className="text-destructive-ink mt-1 font-mono text-sm whitespace-break-spaces">{stderr}</pre>}
    </Info_Alert>
  );
}
