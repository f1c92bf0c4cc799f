import { noHardcodedPathSeparator } from '../rules/no-hardcoded-path-separator.ts';

export default { meta: { name: 'velto-paths' }, rules: { 'no-hardcoded-path-separator': noHardcodedPathSeparator } };
