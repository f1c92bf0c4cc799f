/**
 * A development page: the real window over a server that only plays its part. Open it with the development server
 * at /playground/index.html; "?scene=empty", "?scene=first-start", "?scene=load-error" and "?scene=long" show
 * other beginnings. No build of the product contains it.
 */
import { installMockClient } from './mock/index.ts';

installMockClient(new URLSearchParams(location.search).get('scene') ?? '');
await import('../main.tsx');
