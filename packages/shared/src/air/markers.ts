/** What a run reached for, as a block's `usedSources` tells it. No connector's slug holds a colon. */
export const BROWSER_TOOL_MARKER = 'tool:browser';
export const CLI_MARKER_PREFIX = 'cli:';

const SELF_NAMED = `git aws docker helm terraform ansible npm pnpm yarn bun deno python ruby go mysql vercel netlify
  heroku fly supabase firebase stripe`;
/**
 * Names are parted by one blank each, as the split below expects. A double blank would map the
 * empty name to a service, and a segment without a program would then count as a use of it.
 */
const PROGRAMS_OF: Record<string, string> = {
  github: 'gh',
  gitlab: 'glab',
  'google-cloud': 'gcloud gsutil bq',
  azure: 'az',
  docker: 'docker-compose',
  kubernetes: 'kubectl',
  ansible: 'ansible-playbook',
  npm: 'npx',
  bun: 'bunx',
  nodejs: 'node',
  python: 'python3 pip pip3 uv',
  ruby: 'gem bundle',
  rust: 'cargo rustc',
  postgresql: 'psql pg_dump',
  mongodb: 'mongo mongosh',
  redis: 'redis-cli',
  fly: 'flyctl',
  homebrew: 'brew',
};

/** From a program's name to its service. */
export const CLI_SERVICES: ReadonlyMap<string, string> = new Map([
  ...SELF_NAMED.split(/\s+/).map((name) => [name, name] as const),
  ...Object.entries(PROGRAMS_OF).flatMap(([service, names]) =>
    names.split(' ').map((name) => [name, service] as const),
  ),
]);

const BEFORE_PROGRAM = /^(?:[A-Za-z_]\w*=|(?:sudo|env|command)$)/;

/**
 * Gives one marker for each known service, in order of first use: `cd app && FOO=1 sudo
 * /usr/bin/gh pr list | python3 x.py` yields `cli:github` and `cli:python`, since `cd` has no
 * service.
 */
export function cliMarkersForCommand(command: string | undefined): string[] {
  const markers = (command ?? '').split(/&&|[|;\n]+/).flatMap((segment) => {
    const words = segment.trim().split(/\s+/);
    const program = words.find((word) => !BEFORE_PROGRAM.test(word)) ?? '';
    const service = CLI_SERVICES.get(program.slice(program.lastIndexOf('/') + 1));
    return service ? [CLI_MARKER_PREFIX + service] : [];
  });
  return [...new Set(markers)];
}

/**
 * The browser is checked first, since its `mcp__session__` name would otherwise end as undefined
 * below. `mcp__github__search` gives `github`, and a name without the `mcp` prefix gives nothing.
 */
export function sleeveMarkerForTool(toolName: string): string | undefined {
  if (toolName === 'browser_tool' || toolName === 'mcp__session__browser_tool') return BROWSER_TOOL_MARKER;
  const [prefix, slug] = toolName.split('__');
  return prefix === 'mcp' && slug !== 'session' ? slug : undefined;
}
