import { layers } from './layers.ts';

export default { meta: { name: 'velto' }, rules: { layers } };
