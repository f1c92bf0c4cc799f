import { readFileSync, rmSync, writeFileSync } from 'node:fs';
import { freshConfigFolder } from '@velto/test-kit/config-folder';
import { beforeEach, describe, expect, it } from 'vitest';
import { CONFIG_DEFAULTS_FILE, CONFIG_FILE } from './paths.ts';
import { getNetworkProxySettings, getProxyEnvVars, setNetworkProxySettings } from './proxy.ts';
import * as settings from './settings.ts';
import { saveConfig, updateStoredConfig } from './storage.ts';

beforeEach(() => {
  freshConfigFolder();
  saveConfig({ workspaces: [], activeWorkspaceId: null });
});

const stored = () => JSON.parse(readFileSync(CONFIG_FILE, 'utf8')) as Record<string, unknown>;

it.each([
  ['shipped defaults', () => {}, true],
  ['no defaults file', () => rmSync(CONFIG_DEFAULTS_FILE), true],
  ['a broken defaults file', () => writeFileSync(CONFIG_DEFAULTS_FILE, '{'), true],
  ['no configuration', () => rmSync(CONFIG_FILE), true],
])('has a value for every switch with %s', (_name, prepare) => {
  prepare();
  expect({
    notifications: settings.getNotificationsEnabled(),
    theme: settings.getColorTheme(),
    sendKey: settings.getSendMessageKey(),
    spellCheck: settings.getSpellCheck(),
    browserTool: settings.getBrowserToolEnabled(),
    richToolDescriptions: settings.getRichToolDescriptions(),
    extendedPromptCache: settings.getExtendedPromptCache(),
    enable1MContext: settings.getEnable1MContext(),
    rtk: settings.getRtkEnabled(),
    thinking: settings.getDefaultThinkingLevel(),
  }).toEqual({
    notifications: true,
    theme: 'default',
    sendKey: 'enter',
    spellCheck: false,
    browserTool: true,
    richToolDescriptions: true,
    extendedPromptCache: false,
    enable1MContext: true,
    rtk: false,
    thinking: 'medium',
  });
});

it('stores one key and leaves the others', () => {
  settings.setSpellCheck(true);
  settings.setSendMessageKey('cmd-enter');
  settings.setGitBashPath('C:\\bash.exe');
  settings.clearGitBashPath();
  expect(stored()).toMatchObject({ spellCheck: true, sendMessageKey: 'cmd-enter' });
  expect([settings.getSpellCheck(), settings.getSendMessageKey(), settings.getGitBashPath()]).toEqual([
    true,
    'cmd-enter',
    null,
  ]);
});

it('ignores values of the wrong kind in a hand-edited file', () => {
  writeFileSync(
    CONFIG_FILE,
    '{"workspaces": [], "spellCheck": "yes", "sendMessageKey": "tab", "defaultThinkingLevel": "ultra"}',
  );
  expect([settings.getSpellCheck(), settings.getSendMessageKey(), settings.getDefaultThinkingLevel()]).toEqual([
    false,
    'enter',
    'medium',
  ]);
});

it('stores nothing, and says so, while the configuration does not load', () => {
  writeFileSync(CONFIG_FILE, '{');
  settings.setColorTheme('nord');
  expect(settings.setDefaultThinkingLevel('high')).toBe(false);
  expect(readFileSync(CONFIG_FILE, 'utf8')).toBe('{');
});

describe('network proxy', () => {
  it.each([
    [{ enabled: false, httpProxy: 'http://a' }, {}],
    [
      { enabled: true, httpsProxy: ' http://b ', noProxy: 'x' },
      {
        HTTPS_PROXY: 'http://b',
        https_proxy: 'http://b',
        NO_PROXY: 'localhost,127.0.0.1,[::1],x',
        no_proxy: 'localhost,127.0.0.1,[::1],x',
      },
    ],
    [
      { enabled: true, noProxy: 'x,y', httpProxy: '' },
      { NO_PROXY: 'x,y', no_proxy: 'x,y' },
    ],
  ])('%j gives child processes %j', (proxy, expected) => {
    setNetworkProxySettings(proxy);
    expect(getProxyEnvVars()).toEqual(expected);
  });

  it.each([
    ['http://me:hunter2@proxy:8080', 'http://me@proxy:8080'],
    ['me:hunter2@proxy', 'me@proxy'],
    ['http://me@corp:a@"hunter2:/@[::1]:80', 'http://me@corp@[::1]:80'],
  ])('keeps the password of %s out of the file and its backups', (httpProxy, inFile) => {
    setNetworkProxySettings({ enabled: true });
    const old = JSON.stringify({ ...stored(), networkProxy: { enabled: true, httpProxy } });
    const files = [CONFIG_FILE, `${CONFIG_FILE}.bak-2999-01-01`];
    for (const file of files) writeFileSync(file, old);
    updateStoredConfig(() => undefined);
    for (const file of files) expect(JSON.parse(readFileSync(file, 'utf8')).networkProxy.httpProxy).toBe(inFile);
    expect(getProxyEnvVars().HTTP_PROXY).toBe(httpProxy);

    updateStoredConfig((config) => (config.networkProxy = { enabled: true, httpProxy: 'http://me@other' }));
    expect(getProxyEnvVars().HTTP_PROXY).toBe('http://me@other');
    setNetworkProxySettings({ enabled: true, httpProxy: inFile });
    expect(getProxyEnvVars().HTTP_PROXY).toBe(inFile);
  });

  it('is taken out of the file only when nothing is left of it', () => {
    setNetworkProxySettings({ enabled: false, httpProxy: 'http://a' });
    expect(getNetworkProxySettings()).toEqual({ enabled: false, httpProxy: 'http://a' });
    setNetworkProxySettings({ enabled: false, httpProxy: ' ' });
    expect(stored()).not.toHaveProperty('networkProxy');
  });
});
