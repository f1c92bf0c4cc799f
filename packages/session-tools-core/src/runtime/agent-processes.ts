import type { ChildProcess } from 'node:child_process';
import { subscribe, unsubscribe } from 'node:diagnostics_channel';

type Listener = (child: ChildProcess) => void;

const listeners = new Set<Listener>();

/** Tells of every program that is started to be an agent, or to work for one: a script, the server of a source. */
export function onAgentProcess(listener: Listener): () => void {
  listeners.add(listener);
  return () => void listeners.delete(listener);
}

/** Each of them is started inside this call, also where a library does it and keeps the process to itself. */
export function startAgentProcess<T>(start: () => T): T {
  const children: ChildProcess[] = [];
  const collect = (message: unknown) => void children.push((message as { process: ChildProcess }).process);
  subscribe('child_process', collect);
  try {
    return start();
  } finally {
    unsubscribe('child_process', collect);
    for (const child of children) for (const listener of listeners) listener(child);
  }
}
