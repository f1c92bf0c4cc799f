import { noLocalStorage } from '../rules/no-localstorage.ts';

export default { meta: { name: 'velto-agent' }, rules: { 'no-localstorage': noLocalStorage } };
