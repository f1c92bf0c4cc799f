// Loaded by every Node of the trial before anything else.
import { registerHooks } from 'node:module';

// wine names a user's home itself in the first program that it starts, whatever the environment says.
const { TRIAL_HOME } = process.env;
if (TRIAL_HOME) process.env.USERPROFILE = TRIAL_HOME;
delete process.env.TRIAL_HOME;

const LINKED = /\/node_modules\/@velto\/([^/]+)\//;

/**
 * The links that npm makes to our packages are folders to wine, and Node strips no types from what lies among the
 * libraries.
 *
 * @param {string} path with slashes
 */
const followLink = (path) =>
  path.replace(LINKED, (_link, name) => `/${name === 'desktop' ? 'apps' : 'packages'}/${name}/`);

registerHooks({
  resolve(specifier, context, next) {
    const found = next(specifier, context);
    return { ...found, url: followLink(found.url) };
  },
});
