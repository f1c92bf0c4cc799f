import { expect, it } from 'vitest';
import { isSettingsName } from './settings-names.ts';

it('takes each hidden name of a project for settings but those that are known to be plain', () => {
  const settings =
    '.husky .gemini .envrc .npmrc .pre-commit-config.yaml .clinerules .idea .Rprofile agents.md lefthook.yml'.split(
      ' ',
    );
  const plain =
    '.git .gitignore .env.local .eslintrc.js .venv .pytest_cache .Rhistory .a.txt.swp .~lock.a.odt# README.md .. src';
  expect([...settings, ...plain.split(' ')].filter(isSettingsName)).toEqual(settings);
});
