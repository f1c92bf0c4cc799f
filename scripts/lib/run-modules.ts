// Runs the benches or trials that are named, or all benches when none is.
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

let failed = 0;
for (const name of wanted.length ? wanted : names) {
  console.log(`\n${name}`);
  try {
    const module = (await import(pathToFileURL(join(folder, `${name}.ts`)).href)) as {
      default: () => Promise<string[] | void>;
    };
    for (const line of (await module.default()) ?? []) console.log(`  ${line}`);
  } catch (error) {
    failed += 1;
    console.error(error);
  }
}
process.exit(failed ? 1 : 0);
