import { findBrowser, isProgram, NO_BROWSER } from '../../apps/desktop/src/main/release/find-browser.js';
import { canInstall, install } from './apt.mjs';
import { fail } from './packages.mjs';

/** Finds the browser that shows the windows; on a Debian-like system root may install one. */
export function ensureBrowser() {
  const chosen = process.env.VELTO_BROWSER;
  if (chosen) return isProgram(chosen) ? chosen : fail(`VELTO_BROWSER names no program: ${chosen}`);
  const found = findBrowser();
  if (found) return found;
  if (canInstall()) {
    console.log('No Chromium, Chrome or Edge found: installing the package chromium…');
    install('chromium', 'fonts-liberation');
    const installed = findBrowser();
    if (installed) return installed;
  }
  return fail(NO_BROWSER);
}
