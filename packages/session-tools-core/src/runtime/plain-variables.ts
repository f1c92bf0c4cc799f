/**
 * Of the language, of where things lie, which version of a tool was chosen, and git's settings. Any other variable may
 * hold a key, whatever it is called.
 */
const PLAIN_VARIABLE = new RegExp(
  `^(?:${[
    // By the last one git knows whose repositories it may read under sudo.
    String.raw`USER|LOGNAME|SHELL|TERM|TZ|LANG\w*|LC_\w+|SUDO_UID`,
    String.raw`\w*(?:PATH|HOME|DIRS?|DIRECTOR(?:Y|IES)|ROOT|TREE|ARCHIVE|VERSION|COLORS)`,
    String.raw`GIT_(?:CONFIG\w+|OPTIONAL_LOCKS|INDEX_FILE|DISCOVERY\w+)`,
  ].join('|')})$`,
);

export const isPlainVariable = (name: string): boolean => PLAIN_VARIABLE.test(name);

/** The environment of what runs unasked: it could show the rest to the model. */
export const plainVariablesOf = (env: NodeJS.ProcessEnv): NodeJS.ProcessEnv =>
  Object.fromEntries(Object.entries(env).filter(([name]) => isPlainVariable(name)));
