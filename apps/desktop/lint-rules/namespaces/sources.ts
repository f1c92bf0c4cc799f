import { noInlineSourceAuthCheck } from '../rules/no-inline-source-auth-check.ts';

export default { meta: { name: 'velto-sources' }, rules: { 'no-inline-source-auth-check': noInlineSourceAuthCheck } };
