// Loaded by every Node of the trial before anything else.
import { ChildProcess } from 'node:child_process';
import { randomUUID } from 'node:crypto';
import fs from 'node:fs';
import { registerHooks, syncBuiltinESMExports } from 'node:module';
import { tmpdir } from 'node:os';
import { join } from 'node:path';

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
export const followLink = (path) =>
  path.replace(LINKED, (_link, name) => `/${name === 'desktop' ? 'apps' : 'packages'}/${name}/`);

registerHooks({
  resolve(specifier, context, next) {
    const found = next(specifier, context);
    return { ...found, url: followLink(found.url) };
  },
});

const { spawn } = ChildProcess.prototype;
/** Some programs get an environment without the option that loads this file. */
ChildProcess.prototype.spawn = function (options) {
  const { envPairs } = options;
  if (!envPairs.some((pair) => /^NODE_OPTIONS=/i.test(pair))) envPairs.push(`NODE_OPTIONS=${process.env.NODE_OPTIONS}`);
  return spawn.call(this, options);
};

/** wine says that it has made a link, and has made none. */
const refuseLink = () => {
  throw Object.assign(new Error('EPERM: wine makes no links'), { code: 'EPERM' });
};
fs.symlinkSync = refuseLink;
fs.promises.symlink = async () => refuseLink();

/** What is deleted while somebody has it open keeps its name in wine, but not in Windows; so it gets another first. */
function moveAside(path, options) {
  try {
    if (!options?.recursive && fs.lstatSync(path).isDirectory()) return path;
    const aside = join(tmpdir(), `deleted-${randomUUID()}`);
    fs.renameSync(path, aside);
    return aside;
  } catch {
    return path;
  }
}

const ignoreOpen = (error) => {
  if (error.code !== 'ENOTEMPTY') throw error;
};

const { rmSync, unlinkSync } = fs;
const { rm, unlink } = fs.promises;
fs.unlinkSync = (path) => unlinkSync(moveAside(path));
fs.promises.unlink = (path) => unlink(moveAside(path));
fs.rmSync = (path, options) => {
  try {
    rmSync(moveAside(path, options), options);
  } catch (error) {
    ignoreOpen(error);
  }
};
fs.promises.rm = (path, options) => rm(moveAside(path, options), options).catch(ignoreOpen);
syncBuiltinESMExports();
