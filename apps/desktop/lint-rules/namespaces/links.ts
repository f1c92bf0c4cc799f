import { noDirectFileOpen } from '../rules/no-direct-file-open.ts';

export default { meta: { name: 'velto-links' }, rules: { 'no-direct-file-open': noDirectFileOpen } };
