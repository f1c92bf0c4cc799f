/*
 * Decides what may happen to a link from a message, and words the refusal. classifyExternalUrl
 * sorts a raw value into one of three kinds by its scheme, and formatBlockedUrlError turns that
 * result into a line of text, empty unless the link is refused. withoutAttachments works apart
 * from both: it rewrites mail links and does not classify.
 */
import { attempt } from '@velto/core/attempt';
import { say } from '../../i18n/say.ts';

type UrlClassification =
  | { kind: 'dangerous'; scheme?: string; reason: string }
  | { kind: 'internal-deeplink' }
  | { kind: 'safe-external' };

export const INTERNAL_DEEPLINK_SCHEME = 'velto:';

const RUNS_CODE = 'Links of this kind can run code, so they are never opened.';
const LOCAL_HANDLER = 'Links of this kind can make the system read, change or run things on this computer.';

const SENDS_LOGIN = 'Links to network shares can send your login to another computer.';
/** Office programs open a document from any address, with its macros. */
const OFFICE = ['word', 'excel', 'powerpoint', 'access', 'visio', 'project', 'publisher', 'infopath'];

/** Schemes by which a link in a chat message could act on the computer instead of opening a page. */
export const DANGEROUS_SCHEMES: Readonly<Record<string, string>> = {
  'file:':
    'Local files are not opened from links. Ask for them in a preview block, which shows them inside the application.',
  'javascript:': RUNS_CODE,
  'vbscript:': RUNS_CODE,
  'data:': RUNS_CODE,
  'blob:': 'This link only exists inside the page that made it.',
  'smb:': SENDS_LOGIN,
  'afp:': SENDS_LOGIN,
  'nfs:': SENDS_LOGIN,
  'ms-msdt:': LOCAL_HANDLER,
  'search-ms:': LOCAL_HANDLER,
  'ms-officecmd:': LOCAL_HANDLER,
  'shell:': LOCAL_HANDLER,
  'search:': LOCAL_HANDLER,
  'applescript:': LOCAL_HANDLER,
  'ms-appinstaller:': LOCAL_HANDLER,
  'jnlp:': LOCAL_HANDLER,
  'jnlps:': LOCAL_HANDLER,
  ...Object.fromEntries(OFFICE.map((program) => [`ms-${program}:`, LOCAL_HANDLER])),
};

/**
 * Takes any value, since links may come from unchecked data; what is no string is treated like an
 * empty one. The kind depends on the scheme alone.
 */
export function classifyExternalUrl(rawUrl: unknown): UrlClassification {
  const text = typeof rawUrl === 'string' ? rawUrl.trim() : '';
  if (!text) return { kind: 'dangerous', reason: 'URL is empty or whitespace-only.' };
  if (!URL.canParse(text)) return { kind: 'dangerous', reason: say('engine.open.malformed').words };
  const scheme = new URL(text).protocol.toLowerCase();
  const reason = Object.hasOwn(DANGEROUS_SCHEMES, scheme) ? DANGEROUS_SCHEMES[scheme] : undefined;
  if (reason) return { kind: 'dangerous', scheme, reason };
  // Whatever the table does not list ends up here, so a further scheme to refuse has to be added
  // to DANGEROUS_SCHEMES.
  return { kind: scheme === INTERNAL_DEEPLINK_SCHEME ? 'internal-deeplink' : 'safe-external' };
}

export function formatBlockedUrlError(classification: UrlClassification): string {
  if (classification.kind !== 'dangerous') return '';
  // Empty and malformed links have no scheme to show.
  const scheme = classification.scheme ? ` (${classification.scheme})` : '';
  return `URL blocked${scheme}. ${classification.reason}`;
}

/**
 * A stray percent sign, as in "50%", makes decodeURIComponent throw, so the raw text goes along as
 * the fallback.
 */
function decoded(text: string): string {
  return attempt(() => decodeURIComponent(text), text);
}

/** Some mail programs attach whatever file a link names, and whoever wrote it may hope that nobody looks. */
export function withoutAttachments(url: string): string {
  if (!/^\s*mailto:/i.test(url)) return url;
  // Splitting at both signs puts the address first and each field after it, so
  // "mailto:a?attach=x&subject=Hi" comes back as "mailto:a?subject=Hi", with the question mark
  // moved to the first field that stays.
  const [address = '', ...query] = url.split(/[?&]/);
  // Decoded only for the comparison, which a name like "%61ttach" would otherwise pass; the fields
  // that stay keep their encoding.
  const fields = query.filter((field) => !/^\s*attach/i.test(decoded(field)));
  return fields.length > 0 ? `${address}?${fields.join('&')}` : address;
}
