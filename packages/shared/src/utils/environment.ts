interface HostProcess {
  env?: Record<string, string | undefined>;
  stderr?: { write(text: string): unknown };
}

/** Pages load this file too, where there is no `process`. */
export function hostProcess(): HostProcess | undefined {
  return (globalThis as { process?: HostProcess }).process;
}

export function readEnv(name: string): string | undefined {
  return hostProcess()?.env?.[name];
}
