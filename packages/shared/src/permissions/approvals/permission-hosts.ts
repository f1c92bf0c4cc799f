import type { SimpleCommand } from '../commands/index.ts';

/** Options that neither read nor write a file here, nor reach another host. */
const CURL_FLAGS = /^(?:-[sSLfiIvgG#]+|--(?:silent|show-error|location|fail|include|head|verbose|get|compressed))$/;
const CURL_VALUES = /^(?:-[XHdmA]|--(?:request|header|data|data-raw|json|max-time|connect-timeout|user-agent|retry))$/;
const WGET_FLAGS = /^(?:-[qS]+|-nv|--(?:quiet|spider|server-response))$/;
/** Strict: programs disagree about the host of an odd address, as "https://a.example:x@b.example". */
const ADDRESS = /^https?:\/\/([\w.-]+)(?::\d+)?(?:\/[^\s\\{}[\]]*)?$/i;

/** Whether curl or wget only talks to hosts that the user allowed. */
export function reachesOnly(command: SimpleCommand, base: string, isAllowedHost: (host: string) => boolean): boolean {
  const args = command.words.slice(1);
  let addresses = 0;
  for (let index = 0; index < args.length; index++) {
    const arg = args[index]!.value;
    const host = ADDRESS.exec(arg)?.[1];
    if (host !== undefined) {
      if (!isAllowedHost(host)) return false;
      addresses++;
    } else if (base === 'curl' && CURL_VALUES.test(arg)) {
      const given = args[++index];
      // "@name" stands for the content of a file, and a pattern may become any words.
      if (!given || given.isPattern || given.value.startsWith('@')) return false;
    } else if (!(base === 'curl' ? CURL_FLAGS : WGET_FLAGS).test(arg)) {
      return false;
    }
  }
  return addresses > 0;
}
