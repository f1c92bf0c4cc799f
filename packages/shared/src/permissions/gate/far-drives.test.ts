import { mkdirSync, mkdtempSync, realpathSync, rmSync, symlinkSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, it, onTestFinished } from 'vitest';
import { leadsToOne, servedPlaces } from './far-drives.ts';

it('finds the drives that others serve', () => {
  const mounts = [
    '/dev/sda1 / ext4 rw 0 0',
    'nas:/data /mnt/our\\040data nfs4 rw,hard 0 0',
    'ada@host:/srv /home/ada/srv fuse.sshfs rw 0 0',
    '/dev/sdb1 /media/stick fuseblk rw 0 0',
  ];
  expect(servedPlaces(mounts.join('\n'))).toEqual(['/mnt/our data', '/home/ada/srv']);
});

it.skipIf(process.platform === 'win32')('follows links to a drive, but no further', () => {
  const root = realpathSync(mkdtempSync(join(tmpdir(), 'velto-drives-')));
  onTestFinished(() => rmSync(root, { recursive: true }));
  const drive = join(root, 'drive');
  mkdirSync(join(root, 'a/b'), { recursive: true });
  symlinkSync('../../drive', join(root, 'a/b/near'));
  symlinkSync(join(root, 'a/b/near/x'), join(root, 'link'));
  symlinkSync('circle', join(root, 'circle'));
  const found = (name: string) => leadsToOne([drive], `${root}/${name}`);
  expect(['drive', 'drive/x', 'a/b/near/x', 'link/../y', 'a/../drive'].map(found)).not.toContain(false);
  expect(['', 'a/b', 'a/b/drive', 'drives', 'circle/drive'].map(found)).not.toContain(true);
});
