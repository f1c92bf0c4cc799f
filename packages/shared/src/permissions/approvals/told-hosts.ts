import { isLoopbackHost } from '../../utils/network/loopback.ts';
import type { SimpleCommand } from '../commands/index.ts';

/** As in "https://me@a.example/b", and as ssh has it: "git@a.example:b.git". */
const HOSTS = /\b[a-z][\w+.-]*:\/\/(?:[^\s/?#]*@)?(\[[\da-f:.]+\]|[^\s/:?#'"]+)|(?:^|=)[\w.-]+@([\w.-]+):/gi;

/** There a program may also listen, and "node --inspect=0.0.0.0" runs what any computer of the network sends. */
const ADDRESS = /^(?:--[\w-]+=)?((?:\d{1,3}\.){3}\d{1,3}|\[[\da-f:]+\]|::|--host)(?::\d+)?$/gi;

/** The other computers that an argument names. Addresses of one are one place. */
export const hostsIn = (value: string): string[] =>
  [...value.matchAll(HOSTS), ...value.matchAll(ADDRESS)]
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
