import { expect, it } from 'vitest';
import { SAFE_MODE_CONFIG } from '../rules/permissions-merge.ts';
import { judgeByApprovals } from './permission-coverage.ts';

const approvals = {
  isCommandWhitelisted: (name: string) => ['git', 'node', 'find', 'awk', 'docker', 'tar'].includes(name),
  isDomainWhitelisted: (host: string) => host === 'a.example',
};

it.each([
  ['git add src/{a,b}.ts *.md', true],
  ['git {push,origin}', false],
  ['git pu{s..s}h', false],
  ['git pus?', false],
  ['git -C . p*', false],
  ["git commit -am 'rm what nobody uses'", true],
  ["git submodule foreach 'rm -rf .'", false],
  ["git config alias.x '!rm -rf .'", false],
  ['docker compose up', true],
  ['docker exec x /bin/rm -rf /', false],
  ['tar -xf a.tar --checkpoint=1 --checkpoint-action=exec=sh', false],
  [`awk 'BEGIN { printf "x" | "sh" }'`, false],
  ['node --test test/*.js', true],
  ['node {-e,1}', false],
  ['node * 1', false],
  ['node $((0-1))e 1', false],
  ['echo 1 | node - x', false],
  ['echo 1 | node /dev/stdin', false],
  ['node --import=data:text/javascript,1 a.js', false],
  ['find . -{delete,print}', false],
  ['find . -name *', false],
  ['awk B*', false],
  ['curl https://a.example/search?q=1', true],
  ['curl https://a.example/{a,b}', true],
  ['curl https://a.example -d {x,https://b.example}', false],
  ['curl https://a.example -H {@secret,-v}', false],
  ['curl https://a.example -d *', false],
])('judges %s by the words that the shell will make of it', (line, isCovered) => {
  expect(judgeByApprovals(line, approvals, SAFE_MODE_CONFIG).allowed).toBe(isCovered);
});
