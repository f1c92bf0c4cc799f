/** Lists of files and versions, the style of code, and what tools make for themselves. Git's and ours are judged apart. */
const PLAIN_HIDDEN = new RegExp(
  `^\\.(?:${[
    String.raw`git(?:attributes|keep|modules)?|velto-workspace|\w+ignore|editorconfig|env(?:\..*)?|DS_Store|changeset`,
    String.raw`(?:babel|browserslist|commitlint|eslint|lintstaged|markdownlint|mocha|nyc|prettier|stylelint|swc)rc(?:\..*)?`,
    String.raw`nvmrc|tool-versions|[\w-]+-version|storybook|\w+[_-]?cache|coverage(?:\..*)?|nyc_output|tox|nox|venv|eggs`,
    'next|nuxt|output|svelte-kit|astro|angular|expo|nx|turbo|vite|yarn|npm|pnpm-store|pnp|gradle|bundle|dart_tool|build',
    // An ending alone, as in "--ext .ts".
    '[cm]?[jt]sx?|vue|svelte|py|go|rs|rb|css|html?|json|mdx?|ya?ml|txt',
    // Editors write these all the time.
    String.raw`idea|vs|history|R\w+|#.*|~.*|.*(?:~|\.sw\w|\.tmp|\.lock|\.bak)|fuse_hidden\w*|nfs\w+|goutputstream.*`,
    String.raw`terraform(?:\..*)?|vercel|netlify|wrangler|serverless|ipynb_checkpoints|worktrees|data|logs?|te?mp`,
  ].join('|')})$`,
);
const RULES_OF_AGENTS = /^(?:AGENTS|CLAUDE|GEMINI)(?:\.local)?\.md$|^opencode\.jsonc?$/;

/**
 * Whether a file or folder of a project may say what starts by itself, or what agents do there. Each editor, agent and
 * service has a hidden one of its own, so all count but those that are known to be plain.
 */
export const isSettingsName = (name: string): boolean =>
  (/^\.[^.]/.test(name) && !PLAIN_HIDDEN.test(name)) || RULES_OF_AGENTS.test(name);
