// Runs the benches or trials that are named, or all benches when none is.
import { spawnSync } from 'node:child_process';
import { readdirSync } from 'node:fs';
import { join } from 'node:path';
import { pathToFileURL } from 'node:url';

const [kind = 'benches', ...wanted] = process.argv.slice(2);
const folder = join(import.meta.dirname, '..', kind);
const names = readdirSync(folder)
  .filter((file) => file.endsWith('.ts') && !file.endsWith('.test.ts'))
  .map((file) => file.slice(0, -3));
const unknown = wanted.filter((name) => !names.includes(name));
if (unknown.length || (kind === 'trials' && !wanted.length)) {
  console.error(`${unknown.length ? `Unknown: ${unknown.join(', ')}. ` : ''}There are: ${names.join(', ')}`);
  process.exit(2);
}

async function runHere(name: string): Promise<boolean> {
  console.log(`\n${name}`);
  try {
    const module = (await import(pathToFileURL(join(folder, `${name}.ts`)).href)) as {
      default: () => Promise<string[] | void>;
    };
    for (const line of (await module.default()) ?? []) console.log(`  ${line}`);
    return true;
  } catch (error) {
    console.error(error);
    return false;
  }
}

/** The configuration folder is settled when its module loads, so each of several needs a process of its own. */
function runApart(name: string): boolean {
  return spawnSync(process.execPath, [import.meta.filename, kind, name], { stdio: 'inherit' }).status === 0;
}

const [only, ...others] = wanted.length ? wanted : names;
const results = others.length ? [only!, ...others].map(runApart) : [await runHere(only!)];
process.exit(results.every(Boolean) ? 0 : 1);
