import { isSecretName, maskedWord } from '../../sources/inline-secrets.ts';
import { isRecord } from '../../utils/is-record.ts';

type Fields = Record<string, unknown>;

const HIDDEN = '***';
/** "Bearer $TOKEN" names a secret that lies elsewhere; in "pa$word" the dollar sign is part of one. */
const TEMPLATE = /^(?:[A-Za-z]+ )?(?:\$[A-Za-z_]\w*|\$\{[A-Za-z_]\w*\})$/;
/**
 * Who knows the address of a webhook may use it, so its path often holds the key: "/catch/1234567/ab12cd". What has
 * digits and is no version counts as one.
 */
const PATH_KEY = /(?<=[^/:]\/)(?=[^/?#]*\d)(?!v?\d{1,3}(?:\.\d+)*(?:[/?#]|$))[\w~.:=@-]{6,}(?=[/?#]|$)/g;
/** A body is the user's own data, in which an "author" or a "keyword" is no secret. */
const BODY_SECRET = /(?:token|secret|passw(?:or)?d|api[-_]?key|credentials?)$/i;

const unlessTemplate = (hide: (text: string) => string) => (value: unknown) =>
  typeof value === 'string' && !TEMPLATE.test(value.trim()) ? hide(value) : value;

function mapFields(value: unknown, change: (part: unknown, name: string) => unknown): unknown {
  if (!isRecord(value)) return value;
  return Object.fromEntries(Object.entries(value).map(([name, part]) => [name, change(part, name)]));
}

const openHeader = (value: unknown, name: string) =>
  unlessTemplate(isSecretName(name) ? () => HIDDEN : maskedWord)(value);

function openBody(value: unknown, name = ''): unknown {
  if (Array.isArray(value)) return value.map((part) => openBody(part));
  if (isRecord(value)) return mapFields(value, openBody);
  return BODY_SECRET.test(name) ? unlessTemplate(() => HIDDEN)(value) : unlessTemplate(maskedWord)(value);
}

/** A webhook action as others may see it. */
export function withoutWebhookSecrets(action: Fields): Fields {
  const { url, headers, body, auth } = action;
  const open = {
    url: typeof url === 'string' ? maskedWord(url).replace(PATH_KEY, HIDDEN) : url,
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
