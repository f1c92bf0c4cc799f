/*
 * Keeps the wizard's state together with the AbortController of the attempt that may write to it.
 * `run` starts an attempt and reports its end, `goTo` and `reset` abort it before they change the
 * state, and unmounting aborts it too. Since `update` doesn't look at any signal, work that can be
 * given up has to report through the `show` it is handed.
 */
import { describeFailure } from '@velto/shared/i18n/engine-text';
import { i18n } from '@velto/shared/i18n/instance';
import type { DeviceCodeNotice } from '@velto/shared/protocol/llm-connections';
import { useEffect, useRef, useState } from 'react';
import type { OnboardingState } from '../records.ts';

export interface WizardState extends OnboardingState {
  isWaitingForCode?: boolean;
  copilotDeviceCode?: DeviceCodeNotice;
}

type Changes = Partial<WizardState>;

const AT_REST: Changes = { credentialStatus: 'idle', errorMessage: undefined, copilotDeviceCode: undefined };
const CONNECTED: Changes = { step: 'complete', credentialStatus: 'success', completionStatus: 'complete' };

/** The wizard's state, which only the newest attempt may change: a sign-in that was left can end minutes later. */
export function useWizardState(initial: WizardState) {
  const [state, setState] = useState(initial);
  const running = useRef<AbortController>(undefined);
  useEffect(() => () => running.current?.abort(), []);
  const update = (changes: Changes) => setState((known) => ({ ...known, ...changes }));

  /** Gives up what runs. */
  const goTo = (changes: Changes) => {
    running.current?.abort();
    update({ ...AT_REST, isWaitingForCode: false, ...changes });
  };

  const run = (work: (signal: AbortSignal, show: (changes: Changes) => void) => Promise<void>, outcome = CONNECTED) => {
    running.current?.abort();
    running.current = new AbortController();
    const { signal } = running.current;
    // Checks the signal at the moment of each report: if attempt A is replaced by B, A's signal is
    // aborted and its later success or failure changes nothing.
    const show = (changes: Changes) => void (signal.aborted || update(changes));
    show({ ...AT_REST, credentialStatus: 'validating' });
    work(signal, show).then(
      () => show({ ...AT_REST, ...outcome }),
      (failure: unknown) => {
        // The general text stands in when no description can be given for the failure.
        const errorMessage = describeFailure(failure) ?? i18n.t('onboarding.connectFailed');
        show({ ...AT_REST, credentialStatus: 'error', errorMessage });
      },
    );
  };

  const reset = () => {
    running.current?.abort();
    setState(initial);
  };
  return { state, update, goTo, run, reset };
}
