/*
 * Checks how a desktop entry quotes its command and names its scheme.
 */
import { expect, it } from 'vitest';
import { desktopEntry } from './link-scheme.ts';

it('starts the application with the link, whatever stands in its path', () => {
  const entry = desktopEntry('velto', {
    name: 'Velto',
    command: ['/opt/my "node"', '/home/a b/100%/$x.ts'],
    folder: '/opt',
    env: { VELTO_BROWSER: '/usr/bin/chromium' },
  });
  const exec = entry.split('\n').find((line) => line.startsWith('Exec='));
  // A quote becomes `\"` and then `\\"`, as backslashes are doubled last; `%u` stays unquoted for
  // the desktop to fill in.
  expect(exec).toBe(
    String.raw`Exec="env" "VELTO_BROWSER=/usr/bin/chromium" "/opt/my \\"node\\"" "/home/a b/100%%/\\$x.ts" %u`,
  );
  expect(entry).toContain('MimeType=x-scheme-handler/velto;');
});
