import { expect, it } from 'vitest';
import { classifyExternalUrl, formatBlockedUrlError } from './url-safety.ts';

it.each([
  ['https://example.org', 'safe-external'],
  [' VELTO://session/1', 'internal-deeplink'],
  ['mailto:a@example.org', 'safe-external'],
  ['File:///etc/passwd', 'dangerous'],
  ['javascript:alert(1)', 'dangerous'],
  ['not a url', 'dangerous'],
  [undefined, 'dangerous'],
])('%s is %s', (url, kind) => {
  expect(classifyExternalUrl(url).kind).toBe(kind);
});

it('explains a refusal in one line', () => {
  const explain = (url: unknown) => formatBlockedUrlError(classifyExternalUrl(url));
  expect(explain('  ')).toBe('URL blocked. URL is empty or whitespace-only.');
  expect(explain('not a url')).toBe('URL blocked. URL is malformed and cannot be parsed.');
  expect(explain('FILE:///x')).toMatch(/^URL blocked \(file:\)\. Local files/);
  expect(explain('https://example.org')).toBe('');
});
