import { accessSync, constants } from 'node:fs';
import { delimiter, join } from 'node:path';
import { canInstall, install } from './apt.mjs';
import { fail } from './packages.mjs';

const names = [
  'chromium',
  'chromium-browser',
  'google-chrome',
  'google-chrome-stable',
  'microsoft-edge',
  'microsoft-edge-stable',
  'chrome',
  'msedge',
];

function usualPlaces() {
  if (process.platform === 'darwin') {
    const folders = ['/Applications', join(process.env.HOME ?? '', 'Applications')];
    return folders.flatMap((folder) =>
      ['Google Chrome', 'Chromium', 'Microsoft Edge'].map((name) => join(folder, `${name}.app/Contents/MacOS/${name}`)),
    );
  }
  if (process.platform === 'win32') {
    const folders = [process.env.PROGRAMFILES, process.env['PROGRAMFILES(X86)'], process.env.LOCALAPPDATA].filter(
      Boolean,
    );
    return folders.flatMap((folder) => [
      join(folder, 'Google/Chrome/Application/chrome.exe'),
      join(folder, 'Chromium/Application/chrome.exe'),
      join(folder, 'Microsoft/Edge/Application/msedge.exe'),
    ]);
  }
  return ['/snap/bin/chromium', '/opt/google/chrome/chrome', '/opt/microsoft/msedge/msedge'];
}

function isProgram(file) {
  try {
    accessSync(file, constants.X_OK);
    return true;
  } catch {
    return false;
  }
}

export function findBrowser() {
  const chosen = process.env.VELTO_BROWSER;
  if (chosen) return isProgram(chosen) ? chosen : fail(`VELTO_BROWSER names no program: ${chosen}`);
  const ending = process.platform === 'win32' ? '.exe' : '';
  const onPath = (process.env.PATH ?? '')
    .split(delimiter)
    .filter(Boolean)
    .flatMap((folder) => names.map((name) => join(folder, name + ending)));
  return [...onPath, ...usualPlaces()].find(isProgram);
}

/** Finds the browser that shows the windows; on a Debian-like system root may install one. */
export function ensureBrowser() {
  const found = findBrowser();
  if (found) return found;
  if (canInstall()) {
    console.log('No Chromium, Chrome or Edge found: installing the package chromium…');
    install('chromium', 'fonts-liberation');
    const installed = findBrowser();
    if (installed) return installed;
  }
  return fail(
    'Velto shows its windows with Chromium, Google Chrome or Microsoft Edge. Install one of them, or set VELTO_BROWSER to its program file.',
  );
}
