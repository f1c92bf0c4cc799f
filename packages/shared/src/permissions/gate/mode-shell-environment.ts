import { gitPauseSettings } from '@velto/session-tools-core/runtime/git-pause';

/**
 * What git needs to be told so that reading a folder changes nothing there. A cloned project may hold a repository without
 * a work tree, whose settings name programs: `cd vendor/x && git status` would run them.
 */
export function getShellSafetyEnv(
  env: Readonly<Record<string, string | undefined>>,
  sessionPath?: string,
): Record<string, string> {
  const given = Number.parseInt(env.GIT_CONFIG_COUNT ?? '', 10) || 0;
  const settings = [['safe.bareRepository', 'explicit'], ...(sessionPath ? gitPauseSettings(sessionPath) : [])];
  const variables = settings.flatMap(([key, value], index) => [
    [`GIT_CONFIG_KEY_${given + index}`, key],
    [`GIT_CONFIG_VALUE_${given + index}`, value],
  ]);
  return {
    GIT_CONFIG_COUNT: String(given + settings.length),
    ...Object.fromEntries(variables),
    // Else `git status` writes down what it has seen, and gets in the way of the user's own git.
    GIT_OPTIONAL_LOCKS: '0',
  };
}
