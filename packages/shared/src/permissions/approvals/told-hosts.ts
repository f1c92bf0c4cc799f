import { existsSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { isLoopbackHost } from '../../utils/network/loopback.ts';
import { commandBaseName, type SimpleCommand } from '../commands/index.ts';

/** As in "https://me@a.example/b", and as ssh has it: "git@a.example:b.git". */
const HOSTS = /\b[a-z][\w+.-]*:\/\/(?:[^\s/?#]*@)?(\[[\da-f:.]+\]|[^\s/:?#'"]+)|(?:^|=)[\w.-]+@([\w.-]+):/gi;

/** The other computers that an argument names. Addresses of one are one place. */
export const hostsIn = (value: string): string[] =>
  [...value.matchAll(HOSTS)]
    .map(([, host = '', sshHost = host]) => sshHost.toLowerCase())
    .filter((host) => !isLoopbackHost(host))
    .map((host) => `https://${host}`);

/** With a name that the settings of ssh know: "git clone prod:a", "tar cf prod:a". Elsewhere "a:b" is two branches. */
const NAMED_HOST = new RegExp(
  `^(?:${[
    String.raw`git (?:-C \S+ )?(?:(?:clone|ls-remote|remote|submodule) (?:.* )?|(?:fetch|pull) (?:-\S+ )*)`,
    String.raw`tar (?:.* )?(?:--file=)?`,
  ].join('|')})([\\w.-]{2,}):(?!//)`,
);
export const namedHostIn = ({ text }: SimpleCommand): string[] => NAMED_HOST.exec(text)?.slice(1) ?? [];

const FETCHERS = /^(?:npx|pnpx|bunx|uvx)$/;
const PACKAGE_MANAGERS = /^(?:npm|pnpm|yarn|bun)$/;
/** npm also takes the beginnings of its commands. */
const FETCHES = /^(?:exec?|x|dlx|create|init)$/;
const CHOOSES_NOTHING = /^(?:-y|--yes|--no|--no-install|--)$/;

function isInstalled(name: string, folder: string): boolean {
  if (existsSync(join(folder, 'node_modules/.bin', name))) return true;
  const parent = dirname(folder);
  return parent !== folder && isInstalled(name, parent);
}

/**
 * The package that a command gets from the internet and runs, as "npx cowsay" does. Of one that the project has, the
 * project's own program runs.
 */
export function fetchedBy({ name, words }: SimpleCommand, folders: readonly string[]): string[] {
  const base = commandBaseName(name);
  const args = words.slice(1).map(({ value }) => value);
  const verb = PACKAGE_MANAGERS.test(base) ? args.findIndex((arg) => FETCHES.test(arg)) : -1;
  if (verb < 0 && !FETCHERS.test(base)) return [];
  const rest = args.slice(verb + 1);
  const at = rest.findIndex((arg) => !arg.startsWith('-'));
  if (at < 0) return [];
  const isOwn =
    rest.slice(0, at).every((option) => CHOOSES_NOTHING.test(option)) &&
    folders.every((folder) => isInstalled(rest[at]!, folder));
  return isOwn ? [] : [`${base} ${rest.slice(0, at + 1).join(' ')}`];
}
