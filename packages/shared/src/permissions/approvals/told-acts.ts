import { existsSync, statSync } from 'node:fs';
import { dirname, join, resolve } from 'node:path';
import { attempt } from '@velto/core/attempt';
import { commandBaseName, type SimpleCommand } from '../commands/index.ts';
import { countOwnWords } from './interpreters.ts';
import { argumentsOf } from './told-texts.ts';

const either = (names: string) => `(?:${names.trim().split(/\s+/).join('|')})`;

/** These run what the folder says that they are in, or are told of. */
export const PROJECT_PROGRAMS = either(String.raw`
  g?make ninja just task rake cmake ctest bazel mvnw? gradlew? sbt ant swift zig java
  jest vitest mocha playwright eslint vite webpack rollup next nx turbo nodemon
  pytest py\.test unittest tox nox`);

/** These know of nothing but the files that they are told of. */
const FILE_PROGRAMS = either(String.raw`
  activate git mkdir touch tee ln install g?sed find [gmn]?awk sort patch diff tar(?!\s\w*P|.*\s-(?:-rem|-abs|\w*P)) unzip(?!.*\s-\w*:) gzip gunzip xz zstd venv
  tsc prettier biome stylelint esbuild tsx ts-node ruff black isort flake8 pylint mypy pyright coverage json\.tool
  rustfmt rustc gofmt golangci-lint javac gcc g\+\+ cc c\+\+ clang(?:-\w+)? rubocop rspec phpunit shellcheck shfmt
  ffmpeg ffprobe convert magick pandoc pdfto\w+`);

/** Nobody has seen a package that is named only now, and its scripts run at once: "npm install", but not "npm install a". */
const INSTALLS = String.raw`(?:add|get|i|init|install|require)(?:\s(?:[-.]\S*|[^\s.-]\S*\.txt))*$`;

/** What others do with the project alone. They also publish it, and change what lies elsewhere. */
const DAILY_ACTIONS: readonly string[] = [
  `${either('npm pnpm yarn bun')}(?!.* (?:-g|--global|--location\\S*)(?: |$)) ${either(`
    ${INSTALLS} audit build check ci dev format lint list ls outdated pack rebuild remove run(?!\\senv\\b) start t test typecheck
    uninstall up update version why`)}`,
  `cargo ${either('bench build check clean clippy doc fix fmt nextest remove run test tree update')}`,
  `go ${either('build clean doc fmt generate list mod run(?!.*@) test tool vet work')}`,
  `${either('dart flutter')} ${either('analyze build clean compile doctor fix format pub\\sget run test')}`,
  `mix ${either('compile deps.get format phx.server run test')}`,
  `dotnet ${either('build clean format new restore run test watch')}`,
  `${either(String.raw`pip[\d.]* uv poetry pdm pipenv composer bundle`)} ${either(`
    ${INSTALLS} audit check freeze list lock outdated remove show sync tree uninstall update venv`)}`,
  `docker (?:compose )?${either('images logs ps port stats top')}`,
  // Another option may name a computer, or print the environment: "-qenv".
  String.raw`gh (?:issue|pr|release|repo|run|workflow) (?:checks|diff|list|status|view)(?: \w[\w./-]*)?(?: --json \S+| --(?!json )[a-z-]+(?: \d+)?)*$`,
];
const KNOWS_FILES = new RegExp(`^${FILE_PROGRAMS}(?: |$)`);
/** Whether it writes the files that it is told of, unless it only reads them. */
export const mayReplaceFiles = ({ name }: SimpleCommand): boolean =>
  KNOWS_FILES.test(commandBaseName(name)) && commandBaseName(name) !== 'git';
const KNOWS_PROJECT = new RegExp(`^(?:${[PROJECT_PROGRAMS, ...DAILY_ACTIONS].join('|')})(?: |$)`);
/** Only in which part of the project. */
const BEFORE_ACTION = /^(\S+)(?: (?:-[CFw]|--(?:cwd|filter|prefix|workspace)) \S+| --?[a-z][\w-]* \S*\/\S*)+(?= )/;

/**
 * Such a target puts the user's work where others get it, or throws it away: "deploy:live", "docker-push", "db:drop". Of
 * make "release" is a way to build.
 */
const SENDS_OFF =
  / (?!pre-)(?:[^-\s]\S*[:./-])?(?:publish|upload|push|(?<!^g?make .*)release|deploy|destroy|drop|flush|reset|wipe)[\w:-]*(?: |$)/;

/** What lies in the project, but isn't its own: ".venv/bin/aws". */
const IS_INSTALLED = /node_modules\/|(?:^|\/)(?:\.\w|v?env\/)/;

/** Behind these stands the program that is meant. Where the project has none of that name, npx and others fetch one. */
const STARTS_OWN =
  /^(?:npx|pnpx|bunx|(?:npm|pnpm|yarn|bun) (?:exec|x|dlx))(?: (?:-y|--yes|--no|--no-install|--))* (?=(\S+))/;
const STARTS_NEXT = /^(?:(?:uv|poetry|pdm|pipenv) run|bundle exec) (?=\w)/;

function isInstalled(name: string, folder: string): boolean {
  const parent = dirname(folder);
  return existsSync(join(folder, 'node_modules/.bin', name)) || (parent !== folder && isInstalled(name, parent));
}

/** To bun and deno it may be something to do, as in "bun publish", or to fetch: "npm:cowsay". */
const MERE_WORD = /^[a-z][\w-]*$|^[a-z][\w-]+:/;

function staysHere(line: string, folders: readonly string[]): boolean {
  const [start, name = ''] = STARTS_OWN.exec(line) ?? [];
  if (start && !folders.every((folder) => isInstalled(name, folder))) return false;
  const next = start ? line.slice(start.length) : line.replace(BEFORE_ACTION, '$1').replace(STARTS_NEXT, '');
  if (next !== line) return staysHere(next, folders);
  const words = line.split(' ');
  const last = (countOwnWords(words) ?? 0) - 1;
  const [option = '', own = ''] = last > 0 ? [words[last - 1], words[last]] : [];
  // Behind "python3 -m" stands another program.
  if (/^-\w*m$/.test(option)) return staysHere(words.slice(last).join(' '), folders);
  // "node node_modules/.bin/jest" is jest.
  if (IS_INSTALLED.test(own)) {
    return staysHere([commandBaseName(own).replace(/\.\w+$/, ''), ...words.slice(last + 1)].join(' '), folders);
  }
  const isFile = (name: string) => folders.some((folder) => attempt(() => statSync(resolve(folder, name)).isFile()));
  const isOwnCode = last >= 0 && (!MERE_WORD.test(own) || isFile(own));
  const acts = isOwnCode ? words.with(last, own.replace(/\.\w+$/, '')).join(' ') : line;
  return KNOWS_FILES.test(line) || ((isOwnCode || KNOWS_PROJECT.test(line)) && !SENDS_OFF.test(acts));
}

/**
 * What a program is told to do, where that isn't known to stay in the project: "apply -auto-approve", "gist a.txt". Only
 * the program knows what that does, and on which computer, so the line is seen as it stands, with the texts that others
 * would only keep: "gh pr create --body secret".
 */
export function actOf(program: SimpleCommand, folders: readonly string[]): string | undefined {
  const line = [commandBaseName(program.name), ...argumentsOf(program).map(({ value }) => value)].join(' ');
  const isOwn = /^[^/].*\//.test(program.name) && !IS_INSTALLED.test(program.name) && !SENDS_OFF.test(line);
  return isOwn || staysHere(line, folders) ? undefined : program.text;
}
