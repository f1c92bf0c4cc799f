/** Lists of files and versions, the style of code, and what tools make for themselves. Git's and ours are judged apart. */
const PLAIN_HIDDEN = new RegExp(
  `^\\.(?:${[
    String.raw`git(?:attributes|keep|modules)?|velto-workspace|\w+ignore|editorconfig|env(?:\..*)?|DS_Store|changeset`,
    String.raw`(?:babel|browserslist|commitlint|eslint|lintstaged|markdownlint|mocha|nyc|prettier|stylelint|swc)rc(?:\..*)?`,
    String.raw`nvmrc|tool-versions|[\w-]+-version|storybook|\w+[_-]?cache|coverage(?:\..*)?|nyc_output|tox|nox|venv|eggs`,
    'next|nuxt|output|svelte-kit|astro|angular|expo|nx|turbo|vite|yarn|npm|pnpm(?:-store)?|pnp|bin|gradle|dart_tool|build',
    // An ending alone, as in "--ext .ts", and the folder itself, as in "pip install -e .[dev]".
    String.raw`\[.*`,
    '[cm]?[jt]sx?|vue|svelte|py|go|rs|rb|css|html?|json|mdx?|ya?ml|txt',
    // Editors write these all the time.
    String.raw`history|R(?:Data|history)|#.*|~.*|.*(?:~|\.sw\w|\.tmp|\.lock|\.bak)|fuse_hidden\w*|nfs\w+|goutputstream.*`,
    String.raw`terraform(?:\..*)?|vercel|netlify|wrangler|serverless|ipynb_checkpoints|worktrees|data|logs?|te?mp`,
  ].join('|')})$`,
);
/** Rules of agents, and what others start a project's hooks and tasks by. To some systems "agents.md" is the same file. */
const SETTINGS_WITHOUT_DOT =
  /^(?:(?:AGENTS|CLAUDE|GEMINI)(?:\.local)?\.md|opencode\.jsonc?|lefthook\.ya?ml|mise\.toml|.*\.code-workspace)$/i;

/**
 * Whether a file or folder of a project may say what starts by itself, or what agents do there. Each editor, agent and
 * service has a hidden one of its own, so all count but those that are known to be plain.
 */
export const isSettingsName = (name: string): boolean =>
  (/^\.[^.]/.test(name) && !PLAIN_HIDDEN.test(name)) || SETTINGS_WITHOUT_DOT.test(name);

/** An editor that is open writes there all the time, so a change in there says nothing of a line that ran meanwhile. */
export const isEditorsOwn = (name: string): boolean => /^\.(?:idea|vs)$/.test(name);
