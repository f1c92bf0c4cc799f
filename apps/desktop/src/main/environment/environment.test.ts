/*
 * Checks how the environment for agents' tools comes about: what is taken from a login shell's
 * output, which folders stand in when that shell fails, and which variables point to shipped
 * tools. Most cases call functions that only compute a result. The LANG cases run `loadShellEnv`
 * itself, which writes to the environment of this very process, so they stub the variables it
 * reads and writes on that path.
 */
import { describe, expect, it, onTestFinished, vi } from 'vitest';
import { fallbackPath, loadShellEnv, parseShellEnv } from './shell-env.ts';
import { toolEnvironment } from './tools.ts';

describe('the environment of the login shell', () => {
  // In the second case `=x` has its equals sign at 0 and `rest of a value` has none, which gives
  // -1; neither is above 0, so both lines are dropped.
  it.each([
    ['what profile scripts print is no variable', 'HI=there\n__ENV_START__\nA=1\n', [['A', '1']]],
    ['a value keeps its equals signs', '__ENV_START__\nA=b=c\n=x\nrest of a value\n', [['A', 'b=c']]],
    ['a second marker ends it', '__ENV_START__\nA=1\n__ENV_START__\nB=2', [['A', '1']]],
    ['build variables stay out', '__ENV_START__\nRENDERER_X=1\nB=2', [['B', '2']]],
    ['no marker, no variables', 'A=1', []],
  ])('%s', (_rule, output, variables) => {
    expect(parseShellEnv(output)).toEqual(variables);
  });

  it('is replaced by common places, each named once', () => {
    const path = fallbackPath('/usr/local/bin:/mine', '/home/me').split(':');
    expect(path.slice(0, 3)).toEqual(['/opt/homebrew/bin', '/opt/homebrew/sbin', '/usr/local/bin']);
    // The folder is in the given path and among the common ones. The set keeps its first place,
    // which is the third.
    expect(path.filter((entry) => entry === '/usr/local/bin')).toHaveLength(1);
    expect(path.at(-1)).toBe('/mine');
    expect(fallbackPath('', '/home/me')).toMatch(/:\/usr\/bin:\/bin:\/usr\/sbin:\/sbin$/);
  });

  it.each([
    ['', 'en_US.UTF-8'],
    ['de_DE.UTF-8', 'de_DE.UTF-8'],
  ])('names a character set: LANG "%s" becomes %s', (given, expected) => {
    onTestFinished(() => void vi.restoreAllMocks());
    vi.spyOn(process, 'platform', 'get').mockReturnValue('darwin');
    // Stubbed with its own value, so that vitest knows the old one before the fallback path is
    // written over it.
    vi.stubEnv('PATH', process.env['PATH']);
    vi.stubEnv('RENDERER_DEV_SERVER_URL', '');
    // No such program can be started, so the call takes its failing branch at once and no real
    // profile can set LANG.
    vi.stubEnv('SHELL', '/no/such/shell');
    vi.stubEnv('LANG', given);
    loadShellEnv();
    expect(process.env['LANG']).toBe(expected);
  });
});

it('puts shipped tools before all others, and names only those that are there', () => {
  const places = { base: '/app', appRoot: '/src', isPackaged: false, platform: 'linux', arch: 'x64' };
  // The last argument stands in for the disk. Outside a release the given path is not searched for
  // uv, so with no file there the bare command is left.
  const without = toolEnvironment(places, '/usr/bin', () => false);
  expect(without).toMatchObject({ VELTO_UV: 'uv', PATH: '/app/resources/bin:/app/resources/bin/linux-x64:/usr/bin' });
  expect(without).not.toHaveProperty('VELTO_SCRIPT_RUNTIME');
  expect(toolEnvironment(places, '', () => true)['VELTO_UV']).toBe('/app/resources/bin/linux-x64/uv');
});
