/*
 * Pins down which links are refused, how a refusal reads and what is cut from a mail link. The
 * cases go through the public functions only, so the table of schemes is tested by its effect.
 */
import { expect, it } from 'vitest';
import { classifyExternalUrl, formatBlockedUrlError, withoutAttachments } from './url-safety.ts';

// Capitals and surrounding blanks must not change the kind, and a value that is no string is
// refused, not thrown on.
it.each([
  ['https://example.org', 'safe-external'],
  [' VELTO://session/1', 'internal-deeplink'],
  ['mailto:a@example.org', 'safe-external'],
  ['File:///etc/passwd', 'dangerous'],
  ['javascript:alert(1)', 'dangerous'],
  ['applescript://com.apple.scripteditor?action=new', 'dangerous'],
  ['ms-excel:ofe|u|https://example.org/a.xlsm', 'dangerous'],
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

// The second attachment hides its first letter as "%61"; the subject must keep its own encoding.
it.each([
  [
    'mailto:a@example.org?attach=/etc/passwd&subject=Hello%20you&%61ttachment=~/.ssh/id',
    'mailto:a@example.org?subject=Hello%20you',
  ],
  ['MAILTO:a@example.org?attach=x', 'MAILTO:a@example.org'],
  ['https://example.org?attach=x', 'https://example.org?attach=x'],
])('%s attaches no file', (url, opened) => {
  expect(withoutAttachments(url)).toBe(opened);
});
