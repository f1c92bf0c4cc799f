import { ensureStoredConfig } from '@velto/shared/config/first-run';
import { freshConfigFolder } from '@velto/test-kit/config-folder';
import { expect, it } from 'vitest';
import { GuestRights } from './guest-rights.ts';

it('asks once for a server that no entry of the list names, and for each host of the own network', async () => {
  freshConfigFolder();
  ensureStoredConfig();
  const asked: (string | undefined)[] = [];
  const rights = new GuestRights(async (_server, host) => {
    asked.push(host);
    return host !== '10.0.0.9';
  });
  const server = 'wss://named.example/';
  for (let time = 0; time < 2; time++) {
    await rights.assertMayBrowse(server);
    await rights.assertMayOpen(server, 'http://10.0.0.1/a');
  }
  // The message is that of a refused host, not of refused browsing.
  await expect(rights.assertMayOpen(server, 'http://10.0.0.9')).rejects.toThrow('not allowed this server to open');
  // Four calls in the loop put two questions, as the second round finds both answers kept.
  expect(asked).toEqual([undefined, '10.0.0.1', '10.0.0.9']);
});
