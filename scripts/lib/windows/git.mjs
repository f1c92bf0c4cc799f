// Stands in git's place under wine.
import { readFileSync } from 'node:fs';

const port = readFileSync(new URL('../../../git-port.txt', import.meta.url), 'utf8');
const words = process.argv.slice(2);
const { USERPROFILE, ...others } = process.env;
/**
 * Of the environment, only names that begin with GIT_ go along.
 */
const env = Object.fromEntries(Object.entries(others).filter(([name]) => name.startsWith('GIT_')));
// Of other calls it may stay open.
const input = words.some((word) => /^--(?:stdin|batch)/.test(word)) ? readFileSync(0, 'utf8') : '';
/**
 * Git on Linux looks for the user's settings in HOME, so that has to name the Windows user's home.
 */
const body = JSON.stringify({ words, cwd: process.cwd(), env: { ...env, HOME: USERPROFILE }, input });
const answer = await fetch(`http://127.0.0.1:${port}`, { method: 'POST', body });
const { status, stdout, stderr } = await answer.json();
process.stdout.write(stdout);
process.stderr.write(stderr);
// Set without calling process.exit, so that output still being written is not cut off.
process.exitCode = status;
