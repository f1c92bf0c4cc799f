import fs from 'node:fs';
import { syncBuiltinESMExports } from 'node:module';
import { afterEach, expect, it, onTestFinished, vi } from 'vitest';
import { makeSessionFixture } from '../../agent/pre-tool-use/fixture.ts';
import { readTable } from '../commands/shipped-rules/read-table.ts';
import { namesForeignShare } from './foreign-shares.ts';

afterEach(() => {
  vi.restoreAllMocks();
  syncBuiltinESMExports();
});

/** Every look at a path is one at the computer that it names. */
function watchLooks() {
  const looks = (['existsSync', 'statSync', 'lstatSync', 'readlinkSync', 'readdirSync'] as const).map((name) =>
    vi.spyOn(fs, name),
  );
  const spies = [...looks, vi.spyOn(fs.realpathSync, 'native')];
  syncBuiltinESMExports();
  return () => spies.flatMap(({ mock }) => mock.calls.map(([path]) => String(path)));
}

function judge(toolName: string, input: Record<string, unknown>, workingDirectory?: string): string[] {
  const session = makeSessionFixture();
  onTestFinished(() => session.dispose());
  vi.spyOn(process, 'platform', 'get').mockReturnValue('win32');
  if (workingDirectory) session.permissionManager.updateWorkingDirectory(workingDirectory);
  return (['safe', 'ask'] as const).map((mode) => {
    session.setMode(mode);
    const more = workingDirectory ? { workingDirectory } : {};
    return session.check(toolName, input, more).type.replace('modify', 'allow');
  });
}

const bash = (command: string): [string, Record<string, unknown>] => ['Bash', { command }];

it.each([
  ['Read', { file_path: '//host.example/share/x' }],
  ['Read', { file_path: String.raw`\\host.example\share\x` }],
  ['Read', { file_path: String.raw`\\?\UNC\host.example\share\x` }],
  ['Glob', { pattern: '//host.example/share/**' }],
  ['Grep', { path: '//host/share', pattern: 'x' }],
  ['Write', { file_path: '//host.example/share/x', content: '' }],
  ['mcp__session__call_llm', { prompt: '', attachments: [{ path: '//host.example/share/x' }] }],
  ['mcp__session__spawn_session', { prompt: '', workingDirectory: '//host.example/share' }],
  bash('cat //host.example/share/x'),
  bash(String.raw`cat '\\host.example\share\x'`),
  bash('cd //host.example/share; ls'),
  bash('sort --files0-from=//host.example/share/x'),
  bash('cat < "/"/host.example/share/x'),
  bash('cat {/,b}/host.example/x'),
  bash(`awk 'BEGIN { getline a < "//host.example/share/x" }'`),
  bash('curl file://host.example/share/x'),
  bash('cat /proc/sys/Device/Mup/host.example/share/x'),
  bash('echo a > //host.example/share/x'),
  bash('echo $A; echo a > //host.example/share/x'),
])('%s %j is not looked at before somebody was asked', (toolName, input) => {
  const looks = watchLooks();
  expect(judge(toolName, input)).toEqual(['block', 'prompt']);
  expect(looks().filter((path) => path.includes('host'))).toEqual([]);
});

it.each([
  ['Read', { file_path: String.raw`\\?\C:\work\a.txt` }],
  ['Read', { file_path: '//NAS/projects/lib/a.ts' }],
  ['Grep', { path: 'src', pattern: '//host.example/share' }],
  bash('ls //nas/projects/app && cat "//nas/other/a.txt"'),
  bash(String.raw`grep -rn '//TODO' src; grep -E '\\.ts$|\\bword' a.txt; sed 's/ *\/\/.*//' a.ts`),
])('%s %j asks nobody who works on that drive', (toolName, input) => {
  expect(judge(toolName, input, String.raw`\\nas\projects\app`)).toEqual(['allow', 'allow']);
});

it('holds back no daily line', () => {
  vi.spyOn(process, 'platform', 'get').mockReturnValue('win32');
  expect(readTable('allowed').filter((command) => namesForeignShare('Bash', { command }, []))).toEqual([]);
});
