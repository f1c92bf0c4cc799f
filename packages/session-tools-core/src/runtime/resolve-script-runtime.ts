/*
 * Finds the program that runs scripts of a language, with the arguments that go before the
 * script's path. The search goes from an environment variable to a shipped copy to the search
 * path, and the first hit ends it. A packaged app leaves out the search path and throws instead.
 * Nothing is kept between calls, so a changed variable counts at the next one.
 */
import { spawnSync } from 'node:child_process';
import { existsSync } from 'node:fs';
import { join, resolve } from 'node:path';

export interface ResolvedScriptRuntime {
  command: string;
  /** Stands before the script's path. */
  argsPrefix: string[];
  source: 'env' | 'bundled' | 'path';
}

export interface ScriptRuntimeContext {
  isPackaged?: boolean;
  resourcesBasePath?: string;
  appRootPath?: string;
}

interface Runtime {
  program: string;
  argsPrefix: string[];
  variable: string;
  /** Of the shipped copy, below a base folder. */
  folder: string;
  label: string;
  language: string;
  advice: string;
}

const UV: Runtime = {
  program: 'uv',
  argsPrefix: ['run', '--python', '3.12'],
  variable: 'VELTO_UV',
  folder: `resources/bin/${process.platform}-${process.arch}`,
  label: 'Python/uv',
  language: 'Python',
  advice: 'uv was not found. Configure VELTO_UV or install uv on PATH.',
};

const javaScriptRuntime = (program: string, label: string, variable: string): Runtime => ({
  program,
  argsPrefix: [],
  variable,
  folder: `vendor/${program}`,
  label,
  language: label,
  advice: `configure ${variable} or install ${program} on PATH.`,
});
const NODE = javaScriptRuntime('node', 'Node', 'VELTO_NODE');
const BUN = javaScriptRuntime('bun', 'Bun', 'VELTO_BUN');

export function resolveBinaryOnPath(name: string): string | undefined {
  const finder = process.platform === 'win32' ? 'where' : 'which';
  const { status, stdout } = spawnSync(finder, [name], { encoding: 'utf8', windowsHide: true });
  // The status is null when the finder itself can't be started, which counts as not found too.
  if (status !== 0) return undefined;
  // The finder may print several matches, one to a line; the first that isn't blank wins.
  return stdout
    .split(/\r?\n/)
    .map((line) => line.trim())
    .find(Boolean);
}

/**
 * An unset or empty value fails the caller's truth test, and the search goes on to the shipped
 * copy. Without the exception for "uv", a packaged app would throw at the missing slash before
 * looking there.
 */
function configuredCommand(runtime: Runtime): string | undefined {
  const value = process.env[runtime.variable];
  // A bare "uv" is what the host sets when it ships none.
  return runtime === UV && value === 'uv' ? undefined : value;
}

function validatePackagedEnvRuntime(command: string, label: string): string {
  // A separator tells a path from a bare name: "node" throws here, "/opt/node" goes on to the test
  // of its existence.
  if (!/[\\/]/.test(command)) {
    throw new Error(
      `${label} runtime from env is not an absolute/bundled path (${command}). Packaged builds do not allow ` +
        'PATH-based runtime resolution. Configure an absolute VELTO_* path or ship a bundled runtime.',
    );
  }
  const path = resolve(command);
  if (existsSync(path)) return path;
  throw new Error(
    `${label} runtime from env does not exist: ${path}. ` +
      'Configure a valid absolute VELTO_* path or ship a bundled runtime.',
  );
}

function resolveBundled({ program, folder }: Runtime, context: ScriptRuntimeContext): string | undefined {
  const file = join(folder, process.platform === 'win32' ? `${program}.exe` : program);
  const bases = [
    context.resourcesBasePath || process.env.VELTO_RESOURCES_BASE,
    context.appRootPath || process.env.VELTO_APP_ROOT,
  ];
  // Empty bases are dropped, since `resolve` would otherwise look below the working directory.
  // With the base "/app", Node on Linux is sought at "/app/vendor/node/node".
  return bases.flatMap((base) => (base ? [resolve(base, file)] : [])).find((path) => existsSync(path));
}

/** The program that runs scripts of a language; throws with advice when there is none. */
export function resolveScriptRuntime(language: string, context: ScriptRuntimeContext = {}): ResolvedScriptRuntime {
  // Any language but these two gets Bun, so no name is refused here.
  const runtime = language === 'python3' ? UV : language === 'node' ? NODE : BUN;
  // A copy, so that a caller who changes the result can't alter the shared constant.
  const argsPrefix = [...runtime.argsPrefix];
  // An explicit false from the caller outranks the variable.
  const isPackaged = context.isPackaged ?? ['1', 'true'].includes(process.env.VELTO_IS_PACKAGED ?? '');

  const configured = configuredCommand(runtime);
  if (configured) {
    const command = isPackaged ? validatePackagedEnvRuntime(configured, runtime.label) : configured;
    return { command, argsPrefix, source: 'env' };
  }
  const bundled = resolveBundled(runtime, context);
  if (bundled) return { command: bundled, argsPrefix, source: 'bundled' };

  const unavailable = `${runtime.language} runtime unavailable`;
  if (isPackaged) {
    throw new Error(`${unavailable} in packaged app: ${runtime.program} was not found in env or bundled resources.`);
  }
  const onPath = resolveBinaryOnPath(runtime.program);
  if (onPath) return { command: onPath, argsPrefix, source: 'path' };
  throw new Error(`${unavailable}: ${runtime.advice}`);
}
