import { expect, it } from 'vitest';
import { checkVCRedistInstalled } from './vc-redist.ts';

it.each([
  ['linux', 'x64', '', undefined],
  ['win32', 'x64', 'D:\\Win\\System32\\vcruntime140.dll', undefined],
  ['win32', 'x64', 'D:\\Win\\SysWOW64\\vcruntime140.dll', undefined],
  ['win32', 'x64', 'C:\\Windows\\System32\\vcruntime140.dll', 'vc_redist.x64.exe'],
  ['win32', 'arm64', '', 'vc_redist.arm64.exe'],
] as const)('%s on %s with "%s" asks for %s', (platform, arch, file, installer) => {
  const status = checkVCRedistInstalled({ platform, arch, env: { SystemRoot: 'D:\\Win' } }, (path) => path === file);
  expect(status.installed).toBe(!installer);
  expect(status.downloadUrl?.split('/').at(-1)).toBe(installer);
});
