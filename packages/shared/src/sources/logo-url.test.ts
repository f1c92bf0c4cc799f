import { expect, it } from 'vitest';
import { getLogoUrl } from './logo-url.ts';

it.each([
  ['https://api.example.com/v1', undefined, 'url=https://example.com'],
  ['https://api.shop.example.co.uk', null, 'url=https://example.co.uk'],
  ['https://gmail.googleapis.com', 'Gmail', 'url=https://mail.google.com'],
  ['https://graph.microsoft.com', 'outlook', 'outlook_48x1.svg'],
  ['https://example.com', 'constructor', 'url=https://example.com'],
])('finds the logo of %s (%s)', (url, provider, end) => {
  expect(getLogoUrl(url, provider)).toMatch(new RegExp(`${end.replaceAll('.', '\\.')}$`));
});

it.each(['http://localhost:3000', 'http://nas.local', 'http://10.0.0.7/x', 'no address'])('%s has none', (url) => {
  expect(getLogoUrl(url)).toBeNull();
});
