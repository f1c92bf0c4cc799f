import { type EngineText, quote, say } from '../../i18n/say.ts';

const HTML_DOC_HINTS = ['<html', '<!doctype html', '<head', '<body', '<title', '<h1'];

const HTML_PROXY_HINTS = [
  'cloudflare',
  'cf-ray',
  'captcha',
  'security check',
  'access denied',
  'attention required',
  'web application firewall',
  'waf',
  'proxy authentication required',
  'sucuri',
  'imperva',
  'akamai',
];

const HTTP_TITLES = [
  'bad request',
  'unauthorized',
  'forbidden',
  'service unavailable',
  'bad gateway',
  'gateway timeout',
  'proxy authentication required',
];

const HTML_STATUS_PATTERN = /\b(400|401|403|407|408|409|429|500|502|503|504)\b/;

export const containsAny = (text: string, hints: readonly string[]) => hints.some((hint) => text.includes(hint));

const looksLikeHtml = (lower: string) => containsAny(lower, HTML_DOC_HINTS);

export const hasHtmlErrorPageSignals = (lower: string) =>
  HTML_STATUS_PATTERN.test(lower) && containsAny(lower, HTTP_TITLES);

export function isLikelyProxyInterception(lower: string): boolean {
  // A message that this module already rewrote has to classify the same again.
  if (lower.includes('unexpected html error page') || lower.includes('network proxy')) return true;
  if (!looksLikeHtml(lower)) return false;
  return containsAny(lower, HTML_PROXY_HINTS) || hasHtmlErrorPageSignals(lower);
}

/** The proxy wants another name or password. */
export const isProxyLogin = (lower: string): boolean =>
  /(?<![a-z\d])407(?![a-z\d])/.test(lower) || lower.includes('proxy authentication required');

export function buildProxyErrorMessage(message: string, fullText: string): EngineText {
  if (isProxyLogin(fullText.toLowerCase())) return say('engine.proxyError.password');
  if (!looksLikeHtml(message.toLowerCase())) return quote(message);
  const details: string[] = [];
  const status = HTML_STATUS_PATTERN.exec(fullText)?.[1];
  if (status) details.push(`HTTP ${status}`);
  if (fullText.toLowerCase().includes('cloudflare')) details.push('Cloudflare');
  return say('engine.proxyError.page', { details: details.length > 0 ? ` (${details.join(', ')})` : '' });
}
