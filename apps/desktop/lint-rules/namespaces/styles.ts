import { noHardcodedZIndex } from '../rules/no-hardcoded-z-index.ts';
import { noNonstandardShadows } from '../rules/no-nonstandard-shadows.ts';

export default {
  meta: { name: 'velto-styles' },
  rules: { 'no-hardcoded-z-index': noHardcodedZIndex, 'no-nonstandard-shadows': noNonstandardShadows },
};
