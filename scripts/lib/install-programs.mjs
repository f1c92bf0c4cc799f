// What the system lacks, for scripts/test.mjs: it installs the packages meanwhile.
import { ensureBrowser } from './browser.mjs';
import { ensureSandbox } from './sandbox.mjs';

ensureSandbox();
ensureBrowser();
