type WatchdogOutcome = 'idle' | 'ceiling';

interface ConnectWatchdog {
  /** Can only reject. */
  promise: Promise<never>;
  kick(): void;
  stop(): void;
  outcome(): WatchdogOutcome | null;
}

/** Waits for a server that shows signs of life (it may be installing itself), though not for ever. */
export function createConnectWatchdog(idleMs: number, ceilingMs: number): ConnectWatchdog {
  const { promise, reject } = Promise.withResolvers<never>();
  promise.catch(() => {});
  let outcome: WatchdogOutcome | null = null;
  let isStopped = false;

  const fire = (reason: WatchdogOutcome, limit: string) => {
    outcome = reason;
    stop();
    reject(new Error(`Timeout: MCP initialize did not complete within ${limit}`));
  };
  const startIdle = () => setTimeout(() => fire('idle', `${idleMs}ms of stderr silence`), idleMs);
  let idle = startIdle();
  const ceiling = setTimeout(() => fire('ceiling', `the ${ceilingMs}ms ceiling`), ceilingMs);

  function stop(): void {
    isStopped = true;
    clearTimeout(idle);
    clearTimeout(ceiling);
  }
  function kick(): void {
    if (isStopped) return;
    clearTimeout(idle);
    idle = startIdle();
  }
  return { promise, kick, stop, outcome: () => outcome };
}
