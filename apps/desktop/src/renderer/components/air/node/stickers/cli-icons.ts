/*
 * Maps the marker of a command-line tool to a logo and a readable name. Logos are collected from
 * the folder at build time and keyed by path, so a new service needs both an entry in the table
 * and an SVG file named after the same key.
 */
import { CLI_MARKER_PREFIX } from '@velto/shared/air/spec';

/**
 * Loaded eagerly, so lookups are synchronous; `no-inline` yields an address for each file instead
 * of embedded data.
 */
const LOGOS = import.meta.glob<string>('./logos/*.svg', { eager: true, query: '?no-inline', import: 'default' });

const CLI_NAMES = new Map(
  Object.entries({
    github: 'GitHub',
    git: 'git',
    gitlab: 'GitLab',
    aws: 'AWS',
    'google-cloud': 'Google Cloud',
    azure: 'Azure',
    docker: 'Docker',
    kubernetes: 'Kubernetes',
    helm: 'Helm',
    terraform: 'Terraform',
    ansible: 'Ansible',
    npm: 'npm',
    pnpm: 'pnpm',
    yarn: 'Yarn',
    bun: 'Bun',
    nodejs: 'Node.js',
    deno: 'Deno',
    python: 'Python',
    ruby: 'Ruby',
    rust: 'Rust',
    go: 'Go',
    postgresql: 'PostgreSQL',
    mysql: 'MySQL',
    mongodb: 'MongoDB',
    redis: 'Redis',
    vercel: 'Vercel',
    netlify: 'Netlify',
    heroku: 'Heroku',
    fly: 'Fly.io',
    supabase: 'Supabase',
    firebase: 'Firebase',
    stripe: 'Stripe',
    homebrew: 'Homebrew',
  }),
);

/** The logo's address and the name, for a "cli:<service>" marker of a known service. */
export function cliChipForMarker(marker: string): { icon: string; name: string } | undefined {
  const service = marker.startsWith(CLI_MARKER_PREFIX) ? marker.slice(CLI_MARKER_PREFIX.length) : '';
  // The service `docker` reads `./logos/docker.svg`. If either half is missing the result is
  // undefined, and the caller goes on to look for a source.
  const [name, icon] = [CLI_NAMES.get(service), LOGOS[`./logos/${service}.svg`]];
  return name && icon ? { name, icon } : undefined;
}
