import { isLoopbackHost } from '../../utils/network/loopback.ts';
import type { SimpleCommand } from '../commands/index.ts';

/** Strict: programs disagree about the host of an odd address, as "https://a.example:x@b.example". */
const HOST = String.raw`(?:https?://|(?=localhost|127\.))([\w.-]+)(?::\d+)?(?:/[^\s\\{}[\]\0]*)?`;
const ADDRESS = new RegExp(`^${HOST}$`);

/** Options that neither read nor write a file here, nor reach another host. "@name" stands for the content of a file. */
const PLAIN_OPTIONS = {
  curl: [
    '-[sSLfiIvgG#]+|--(?:silent|show-error|location|fail|include|head|verbose|get|compressed)',
    '(?:-[XHdmA]|--(?:request|header|data|data-raw|json|max-time|connect-timeout|user-agent|retry))\0(?!@)[^\0]*',
    '(?:-w|--write-out)\0(?!@|[^\0]*%output)[^\0]*|(?:-[sSLfig]*o|--output)\0/dev/null',
  ],
  wget: ['-[qS]+|-nv|--(?:quiet|spider|server-response)|-[qS]*O\0?-'],
};

/** Else wget writes a file that is named after the address, as in "cd && wget https://a.example/.zshenv". */
const WRITES_NO_FILE = /\0(?:--spider|-[qS]*O)/;

/** Whether curl or wget only talks to hosts that the user allowed. */
export function reachesOnly({ words }: SimpleCommand, base: string, isAllowedHost: (host: string) => boolean): boolean {
  const args = words.slice(1);
  const options = PLAIN_OPTIONS[base === 'wget' ? 'wget' : 'curl'].join('|');
  const line = args.map(({ value }) => `\0${value}`).join('');
  const isPlain = new RegExp(`^(?:\0(?:${options}|${HOST})(?=\0|$))+$`).test(line);
  const hosts = args.flatMap(({ value }) => ADDRESS.exec(value)?.[1] ?? []);
  // A pattern may become any words.
  const mayGrow = args.some(({ isPattern, value }) => isPattern && !ADDRESS.test(value));
  const writesFile = base === 'wget' && !WRITES_NO_FILE.test(line);
  return isPlain && !mayGrow && !writesFile && hosts.length > 0 && hosts.every(isAllowedHost);
}

/** Whether curl asks another computer to change something. What listens on this one is mostly the project itself. */
export function changesServer({ words }: SimpleCommand): boolean {
  const args = words.map(({ value }) => value);
  const has = (option: RegExp) => args.some((arg) => option.test(arg));
  const named = args.filter((_, index) => /^(?:-X|--request)$/.test(args[index - 1] ?? ''));
  const sendsData = has(/^(?:-d|--data|--data-raw|--json)$/) && !has(/^(?:-[a-zA-Z#]*G[a-zA-Z#]*|--get)$/);
  const isFar = args.some((arg) => !isLoopbackHost(ADDRESS.exec(arg)?.[1] ?? 'localhost'));
  return isFar && (sendsData || named.some((method) => !/^(?:GET|HEAD|OPTIONS)$/i.test(method)));
}
