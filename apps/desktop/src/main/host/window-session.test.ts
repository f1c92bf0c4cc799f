import { existsSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { addWorkspace, getWorkspaces } from '@velto/shared/config/workspaces';
import { ensureStoredConfig } from '@velto/shared/config/first-run';
import { filesIn } from '@velto/shared/utils/disk/file-queue';
import { freshConfigFolder } from '@velto/test-kit/config-folder';
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import { mainLog } from '../logger/index.ts';
import { type FakePage, FakeShell } from '../shell/fake/fake-shell.ts';
import { WindowManager } from '../windows/window-manager.ts';
import type { SavedWindow } from '../windows/window-state-file.ts';
import { WindowSession } from './window-session.ts';

const PAGE = 'http://velto.localhost:2000/index.html';
let folder: string;
let shell: FakeShell;
let session: WindowSession;

beforeEach(() => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  vi.spyOn(mainLog, 'error').mockReturnValue();
  folder = freshConfigFolder();
  restart();
});
afterEach(() => vi.useRealTimers());

function restart(): void {
  shell = new FakeShell();
  const windows = new WindowManager({
    shell,
    appName: 'Velto',
    pageUrl: PAGE,
    findWorkspace: () => null,
    bridge: () => '',
    serveBridge: () => {},
  });
  session = new WindowSession(shell, windows);
}

const stateFile = () => join(folder, 'window-state.json');
const written = () => filesIn(stateFile()).written();
async function saved(): Promise<{ windows: SavedWindow[] }> {
  await written();
  return JSON.parse(readFileSync(stateFile(), 'utf8'));
}
const opened = () => shell.pages().map((page) => [page.url(), page.bounds()]);

describe('the windows of a start', () => {
  it('are one for a new workspace on the first start', async () => {
    await session.restore();
    const [workspace, ...others] = getWorkspaces();
    expect([workspace!.name, others]).toEqual(['My Workspace', []]);
    expect(shell.pages().map((page) => page.url())).toEqual([`${PAGE}?workspaceId=${workspace!.id}`]);
  });

  it('are those of the last run, without those of removed workspaces', async () => {
    ensureStoredConfig();
    const { id } = addWorkspace({ name: 'A', rootPath: join(folder, 'workspaces', 'a') });
    const bounds = { x: 1, y: 2, width: 900, height: 700 };
    const windows = [
      { type: 'main', workspaceId: 'removed', bounds },
      {
        type: 'main',
        workspaceId: id,
        bounds,
        focused: true,
        zoom: 1.2,
        url: `http://old:1/?workspaceId=${id}&route=settings`,
      },
      null,
      {
        type: 'main',
        workspaceId: id,
        bounds: { ...bounds, x: 50 },
        maximised: true,
        url: `http://old:1/?workspaceId=${id}`,
      },
    ];
    writeFileSync(stateFile(), JSON.stringify({ windows }));
    await session.restore();
    expect(opened()).toEqual([
      [`${PAGE}?workspaceId=${id}&route=settings`, bounds],
      [`${PAGE}?workspaceId=${id}`, { ...bounds, x: 50 }],
    ]);
    expect(session.save('before-quit')).toBe(2);
    expect((await saved()).windows.map(({ focused, maximised, zoom }) => [focused, maximised, zoom])).toEqual([
      [true, undefined, 1.2],
      [undefined, true, undefined],
    ]);
  });

  it.each(['{', '{}', '{"windows":4}', '{"windows":[]}'])('is one when the state file holds %s', async (text) => {
    writeFileSync(stateFile(), text);
    await session.restore();
    expect(shell.pages()).toHaveLength(1);
  });
});

it('opens the workspace that had the focus when the application is started again without windows', async () => {
  ensureStoredConfig();
  const [a, b] = ['a', 'b'].map((name) => addWorkspace({ name, rootPath: join(folder, 'workspaces', name) }).id);
  const bounds = { x: 1, y: 2, width: 900, height: 700 };
  const windows = [a, b].map((id) => ({
    type: 'main',
    workspaceId: id,
    bounds,
    url: `http://old:1/?workspaceId=${id}&x=1`,
  }));
  writeFileSync(stateFile(), JSON.stringify({ windows, lastFocusedWorkspaceId: b }));
  await session.reopen();
  await written();
  writeFileSync(stateFile(), JSON.stringify({ windows: [], lastFocusedWorkspaceId: 'removed' }));
  await session.reopen();
  expect(shell.pages().map((page) => page.url())).toEqual([`${PAGE}?workspaceId=${b}&x=1`, `${PAGE}?workspaceId=${a}`]);
});

describe('the state is saved', () => {
  it('once after a burst of navigations, and never while quitting', async () => {
    await session.restore();
    for (let count = 0; count < 10; count++) {
      session.scheduleSave();
      vi.advanceTimersByTime(700);
    }
    expect(existsSync(stateFile())).toBe(false);
    vi.advanceTimersByTime(100);
    expect((await saved()).windows).toHaveLength(1);

    session.saveBeforeQuit();
    await written();
    writeFileSync(stateFile(), 'untouched');
    session.scheduleSave();
    vi.advanceTimersByTime(1000);
    expect(readFileSync(stateFile(), 'utf8')).toBe('untouched');
  });

  it('before a window closes: after the last one, nobody could tell where it stood', async () => {
    await session.restore();
    session.save('navigate');
    const [page] = shell.pages();
    page!.setBounds({ x: 70, width: 1000 });
    page!.close();
    expect(shell.pages()).toEqual([]);
    session.saveBeforeQuit();
    expect((await saved()).windows).toMatchObject([{ bounds: { x: 70, width: 1000 } }]);
  });

  it('at quit only while there are windows, so that the last good state survives', async () => {
    await session.restore();
    session.save('navigate');
    for (const page of shell.pages() as FakePage[]) page.destroy();
    session.saveBeforeQuit();
    expect((await saved()).windows).toHaveLength(1);
  });
});
