import { closedInProse, closedInValue } from '../../sources/closed-parts.ts';
import { HIDDEN, maskedWord, withoutParts } from '../../sources/inline-secrets.ts';
import { isSecretName } from '../../sources/open-words.ts';
import { isRecord } from '../../utils/is-record.ts';

type Fields = Record<string, unknown>;

/** "Bearer $TOKEN" names a secret that lies elsewhere; in "pa$word" the dollar sign is part of one. */
const TEMPLATE = /^(?:[A-Za-z]+ )?(?:\$[A-Za-z_]\w*|\$\{[A-Za-z_]\w*\})$/;
/** Who knows the address of a webhook may use it, unless something else proves who asks. */
const PATH = /(?<=^[^/]*:\/\/[^/]+\/)[^]+$/;
/** A body is the user's own data, in which an "author" or a "keyword" is no secret. */
const BODY_SECRET = /(?:token|secret|pass(?:w(?:or)?d|phrase|code)?|pwd|pin|api[-_]?key|credentials?)$/i;

const unlessTemplate = (hide: (text: string) => string) => (value: unknown) =>
  typeof value === 'string' && !TEMPLATE.test(value.trim()) ? hide(value) : value;

function mapFields(value: unknown, change: (part: unknown, name: string) => unknown): unknown {
  if (!isRecord(value)) return value;
  return Object.fromEntries(Object.entries(value).map(([name, part]) => [name, change(part, name)]));
}

const openHeader = (value: unknown, name: string) =>
  unlessTemplate((text) => withoutParts(text, closedInValue(name, text)))(value);

function openBody(value: unknown, name = ''): unknown {
  if (Array.isArray(value)) return value.map((part) => openBody(part));
  if (isRecord(value)) return mapFields(value, openBody);
  return unlessTemplate((text) => (BODY_SECRET.test(name) ? HIDDEN : withoutParts(text, closedInProse(text))))(value);
}

function openUrl(url: string, { auth, headers }: Fields): string {
  const isProved = isRecord(auth) || (isRecord(headers) && Object.keys(headers).some(isSecretName));
  return isProved ? maskedWord(url) : url.replace(PATH, HIDDEN);
}

/** A webhook action as others may see it. */
export function withoutWebhookSecrets(action: Fields): Fields {
  const { url, headers, body, auth } = action;
  const open = {
    url: typeof url === 'string' ? openUrl(url, action) : url,
    headers: mapFields(headers, openHeader),
    body: openBody(body),
    auth: mapFields(auth, (value, name) => (name === 'type' ? value : unlessTemplate(() => HIDDEN)(value))),
  };
  return mapFields(action, (value, name) => (name in open ? open[name as keyof typeof open] : value)) as Fields;
}

/** `automations.json` as windows get it. */
export const withoutAutomationSecrets = (file: Fields): Fields => {
  const openAction = (action: unknown) =>
    isRecord(action) && action['type'] === 'webhook' ? withoutWebhookSecrets(action) : action;
  const openMatcher = (matcher: unknown) =>
    isRecord(matcher) && Array.isArray(matcher['actions'])
      ? { ...matcher, actions: matcher['actions'].map(openAction) }
      : matcher;
  const ofEvent = (matchers: unknown) => (Array.isArray(matchers) ? matchers.map(openMatcher) : matchers);
  return { ...file, automations: mapFields(file['automations'], ofEvent) };
};
