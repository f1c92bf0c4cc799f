/*
 * Provides the handlers for the shell step of the onboarding. They keep no state themselves but
 * report each change through `update`, which moves the wizard on or leaves it where it is. Both
 * checks share one path, and a chosen path counts only once the desktop API has accepted it.
 */
import { describeFailure } from '@velto/shared/i18n/engine-text';
import { desktopApi } from '../../../lib/desktop-api.ts';
import { throwIfRefused } from '../../../lib/throw-if-refused.ts';
import { showFailure } from '../../ui/show-failure.ts';
import type { OnboardingState } from '../records.ts';

/** On Windows agents need a shell that the system doesn't bring along. Everywhere else the check passes. */
export function gitBashHandlers(update: (changes: Partial<OnboardingState>) => void) {
  const check = async (flag: 'isCheckingGitBash' | 'isRecheckingGitBash') => {
    update({ [flag]: true });
    // A check that fails must not lock anybody out.
    const gitBashStatus = await desktopApi()
      .checkGitBash()
      .catch(() => undefined);
    // Only a plain `false` stops at the shell step. After a failed check the status is undefined,
    // and the wizard goes on to the providers.
    update({ [flag]: false, gitBashStatus, step: gitBashStatus?.found === false ? 'git-bash' : 'provider-select' });
  };
  const storePath = async (path: string) => {
    // A refusal throws here, so the step below isn't taken and the caller turns the error into a
    // message.
    throwIfRefused(await desktopApi().setGitBashPath(path), 'onboarding.errors.saveFailed');
    update({ step: 'provider-select', errorMessage: undefined });
  };
  return {
    onContinue: () => void check('isCheckingGitBash'),
    onRecheckGitBash: () => void check('isRecheckingGitBash'),
    onBrowseGitBash: () =>
      desktopApi()
        .browseGitBash()
        .catch((error: unknown) => {
          showFailure(error);
          return null;
        }),
    onUseGitBashPath: (path: string) =>
      void storePath(path).catch((error: unknown) => update({ errorMessage: describeFailure(error) })),
    onClearError: () => update({ errorMessage: undefined }),
  };
}
