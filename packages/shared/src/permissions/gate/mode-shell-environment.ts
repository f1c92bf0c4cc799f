/**
 * What git needs to be told so that reading a folder changes nothing there. A cloned project may hold a repository
 * without a work tree, whose settings name programs: `cd vendor/x && git status` would run them.
 */
export function getShellSafetyEnv(env: Readonly<Record<string, string | undefined>>): Record<string, string> {
  const given = Number.parseInt(env.GIT_CONFIG_COUNT ?? '', 10) || 0;
  return {
    GIT_CONFIG_COUNT: String(given + 1),
    [`GIT_CONFIG_KEY_${given}`]: 'safe.bareRepository',
    [`GIT_CONFIG_VALUE_${given}`]: 'explicit',
    // Else `git status` writes down what it has seen, and gets in the way of the user's own git.
    GIT_OPTIONAL_LOCKS: '0',
  };
}
