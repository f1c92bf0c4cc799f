import { isLoopbackHost } from '../../utils/network/loopback.ts';
import type { SimpleCommand } from '../commands/index.ts';

/** Options that neither read nor write a file here, nor reach another host, and what may stand behind them. */
interface PlainOptions {
  flags: RegExp;
  values: readonly (readonly [option: RegExp, value: RegExp])[];
}

const CURL: PlainOptions = {
  flags: /^(?:-[sSLfiIvgG#]+|--(?:silent|show-error|location|fail|include|head|verbose|get|compressed))$/,
  values: [
    // "@name" stands for the content of a file.
    [/^(?:-[XHdmA]|--(?:request|header|data|data-raw|json|max-time|connect-timeout|user-agent|retry))$/, /^(?!@)/],
    [/^(?:-w|--write-out)$/, /^(?!@)(?!.*%output)/s],
    [/^(?:-[sSLfig]*o|--output)$/, /^\/dev\/null$/],
  ],
};
const WGET: PlainOptions = {
  flags: /^(?:-[qS]+|-nv|--(?:quiet|spider|server-response)|-[qS]*O-)$/,
  values: [[/^-[qS]*O$/, /^-$/]],
};
/** Else wget writes a file that is named after the address, as in "cd && wget https://a.example/.zshenv". */
const WGET_WRITES_NO_FILE = /^(?:--spider|-[qS]*O-?)$/;

/** Strict: programs disagree about the host of an odd address, as "https://a.example:x@b.example". */
const ADDRESS = /^(?:https?:\/\/|(?=localhost|127\.))([\w.-]+)(?::\d+)?(?:\/[^\s\\{}[\]]*)?$/i;

/** Whether curl or wget only talks to hosts that the user allowed. */
export function reachesOnly(command: SimpleCommand, base: string, isAllowedHost: (host: string) => boolean): boolean {
  const args = command.words.slice(1);
  if (base === 'wget' && !args.some(({ value }) => WGET_WRITES_NO_FILE.test(value))) return false;
  const { flags, values } = base === 'curl' ? CURL : WGET;
  let addresses = 0;
  for (let index = 0; index < args.length; index++) {
    const arg = args[index]!.value;
    const host = ADDRESS.exec(arg)?.[1];
    const value = values.find(([option]) => option.test(arg))?.[1];
    if (host !== undefined) {
      if (!isAllowedHost(host)) return false;
      addresses++;
    } else if (value) {
      const given = args[++index];
      // A pattern may become any words.
      if (!given || given.isPattern || !value.test(given.value)) return false;
    } else if (!flags.test(arg)) {
      return false;
    }
  }
  return addresses > 0;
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
