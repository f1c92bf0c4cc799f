import { getMimeType } from '../content/file-types.ts';
import { escapeHidden } from '../escape-hidden.ts';

const WRITTEN_ADDRESS = /https?:\/\/\S+/i;
/** As "a.example/x". */
const BARE_ADDRESS = /^(?:[\p{L}\p{N}-]+\.)+\p{L}{2,}(?:[/?#:]\S*)?$/u;

const isFileName = (words: string) => getMimeType(words) !== 'application/octet-stream';

const addressIn = (words: string): string | undefined =>
  WRITTEN_ADDRESS.exec(words)?.[0] ?? (BARE_ADDRESS.test(words) && !isFileName(words) ? `https://${words}` : undefined);

const isWithin = (host: string, domain: string) => host === domain || host.endsWith(`.${domain}`);

/** The host that a link leads to, when its words name another one or make it look like another one. */
export function disguisedHost(words: string, target: string): string | undefined {
  const written = addressIn(words.trim());
  const [said, actual] = [written, target].map((address) => URL.parse(address ?? ''));
  if (!written || !said || !actual?.host || !/^https?:$/.test(actual.protocol)) return undefined;
  const [from, to] = [said, actual].map(({ hostname }) => hostname.replace(/^www\./, ''));
  const isSame = isWithin(from!, to!) || isWithin(to!, from!);
  return isSame && !actual.username && escapeHidden(written) === written ? undefined : actual.host;
}
