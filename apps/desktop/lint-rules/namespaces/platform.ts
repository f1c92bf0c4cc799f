import { noDirectPlatformCheck } from '../rules/no-direct-platform-check.ts';

export default { meta: { name: 'velto-platform' }, rules: { 'no-direct-platform-check': noDirectPlatformCheck } };
