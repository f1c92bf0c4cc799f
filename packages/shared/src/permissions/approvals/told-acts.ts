import { existsSync } from 'node:fs';
import { dirname, join, resolve } from 'node:path';
import { commandBaseName, type SimpleCommand } from '../commands/index.ts';
import { countOwnWords } from './interpreters.ts';
import { argumentsOf } from './told-texts.ts';

const either = (names: string) => `(?:${names.trim().split(/\s+/).join('|')})`;

/** These run what the folder says that they are in, or are told of. */
export const PROJECT_PROGRAMS = either(String.raw`
  g?make ninja just task rake cmake ctest bazel mvnw? gradlew? sbt ant swift zig mix java dart flutter
  jest vitest mocha playwright eslint vite webpack rollup next nx turbo nodemon
  pytest py\.test unittest tox nox`);

/** These know of nothing but the files that they are told of. */
const FILE_PROGRAMS = either(String.raw`
  git mkdir touch tee ln install g?sed find [gmn]?awk sort patch diff tar(?!.*--rem) zip unzip gzip gunzip xz zstd venv
  tsc prettier biome stylelint esbuild tsx ts-node ruff black isort flake8 pylint mypy pyright coverage json\.tool
  rustfmt rustc gofmt golangci-lint javac gcc g\+\+ cc c\+\+ clang(?:-\w+)? rubocop rspec phpunit shellcheck shfmt
  ffmpeg ffprobe convert magick pandoc pdf\w+`);

/** What others do with the project alone. They also publish it, and change what lies elsewhere. */
const DAILY_ACTIONS: readonly string[] = [
  `${either('npm pnpm yarn bun')}(?!.* (?:-g|--global|--location\\S*)(?: |$)) ${either(`
    add audit build check ci dev format i init(?!.*\\s[^-]) install lint link list ls outdated pack rebuild remove run start t test
    typecheck uninstall up update version why`)}`,
  `cargo ${either('add bench build check clean clippy doc fix fmt init nextest remove run test tree update')}`,
  `go ${either('build clean doc env fmt generate get install list mod run(?!.*@) test tool vet work')}`,
  `dotnet ${either('add build clean format new restore run test watch')}`,
  String.raw`(?:pip[\d.]*|uv|poetry|pdm|pipenv|composer|bundle) ${either(`
    add audit check freeze init install list lock outdated remove require show sync tree uninstall update venv`)}`,
  `docker (?:compose )?${either('images logs ps port stats top')}`,
];
const KNOWS_FILES = new RegExp(`^${FILE_PROGRAMS}(?: |$)`);
const KNOWS_PROJECT = new RegExp(`^(?:${[PROJECT_PROGRAMS, ...DAILY_ACTIONS].join('|')})(?: |$)`);
/** Only in which part of the project. */
const BEFORE_ACTION = /^(\S+)(?: (?:-[CFw]|--(?:cwd|filter|prefix|workspace)) \S+| --?[a-z][\w-]* \S*\/\S*)+(?= )/;

/** Such a target puts the user's work where others get it: "deploy:live", "docker-push", "publishAll". Of make "release" is a way to build. */
const SENDS_OFF =
  / (?!pre-)(?:[^-\s]\S*[:./-])?(?:publish|upload|push|(?<!^g?make .*)release|deploy|destroy)[\w:-]*(?: |$)/;

/** As "./build.sh", and not what was installed in the project: ".venv/bin/aws". */
const OWN_SCRIPT = /^(?!\/|.*(?:node_modules|(?:^|\/)\.\w)).*\//;

/** Behind these stands the program that is meant. Where the project has none of that name, npx and others fetch one. */
const STARTS_OWN =
  /^(?:npx|pnpx|bunx|(?:npm|pnpm|yarn|bun) (?:exec|x|dlx))(?: (?:-y|--yes|--no|--no-install|--))* (?=(\S+))/;
const STARTS_NEXT = /^(?:(?:uv|poetry|pdm|pipenv) run|bundle exec) (?=\w)/;

function isInstalled(name: string, folder: string): boolean {
  const parent = dirname(folder);
  return existsSync(join(folder, 'node_modules/.bin', name)) || (parent !== folder && isInstalled(name, parent));
}

/** An option with a word behind it may name another computer. */
const READS =
  /^\S+(?: (?!auth )[a-z][\w-]*){0,2} (?:(?:get|describe|show|view)(?: [\w.][\w./-]*)*|(?:checks|diff|list|ls|status)(?: \d+)?)(?: --json \S+| --?[a-z][\w-]*(?:[ =]\d+)?)*$/;

function staysHere(line: string, folders: readonly string[]): boolean {
  const [start, own = ''] = STARTS_OWN.exec(line) ?? [];
  if (start && !folders.every((folder) => isInstalled(own, folder))) return false;
  const next = start ? line.slice(start.length) : line.replace(BEFORE_ACTION, '$1').replace(STARTS_NEXT, '');
  if (next !== line) return staysHere(next, folders);
  const words = line.split(' ');
  const count = countOwnWords(words);
  if (count === undefined) return KNOWS_FILES.test(line) || (KNOWS_PROJECT.test(line) && !SENDS_OFF.test(line));
  // Behind "python3 -m" stands another program.
  return !/^-\w*m$/.test(words[count - 2] ?? '') || staysHere(words.slice(count - 1).join(' '), folders);
}

/** As "src/a.ts". A mere word may be what the program shall do, whatever files there are: "terraform apply". */
const LOOKS_LIKE_FILE = /^[^=]*[/.][^=]*$/;

/**
 * What a program is told to do by mere words: "apply -auto-approve", "repo edit --visibility public". Only the program
 * knows what that does, and on which computer, so the line is seen as it stands.
 */
export function actOf(program: SimpleCommand, folders: readonly string[]): string | undefined {
  const args = argumentsOf(program).map(({ value }) => value);
  const line = [commandBaseName(program.name), ...args].join(' ');
  const exists = (name: string) => folders.some((folder) => existsSync(resolve(folder, name)));
  const isPlain = (arg: string) => LOOKS_LIKE_FILE.test(arg) && exists(arg);
  const isOwn = OWN_SCRIPT.test(program.name) && !SENDS_OFF.test(line);
  return isOwn || args.every(isPlain) || staysHere(line, folders) || READS.test(line) ? undefined : line;
}
