type WatchdogOutcome = 'idle' | 'ceiling';

interface ConnectWatchdog {
  /** Can only reject. */
  promise: Promise<never>;
  kick(): void;
  stop(): void;
  outcome(): WatchdogOutcome | null;
}

const MIN_LIST_MS = 2_000;
const LONGEST_SILENCE_MS = 8_000;

/** Programs that first fetch what they are told to run, mostly without a word, and begin anew once they are ended. */
const FETCHER = /(?:^|[/\\])(?:npx|npm|pnpm|yarn|bunx?|uvx?|pipx|deno|docker|podman)(?:\.\w+)?$/i;

/** How long a test of a local server waits for its first answer, for a sign of life before, and for its tools at least. */
export function startLimits({ command, args = [], timeout }: { command: string; args?: string[]; timeout?: number }) {
  // On Windows the first word may be a shell.
  const isFetched = [command, ...args].some((word) => FETCHER.test(word));
  const wholeMs = timeout ?? (isFetched ? 120_000 : 30_000);
  const silenceMs = isFetched ? wholeMs : Math.min(LONGEST_SILENCE_MS, Math.floor(wholeMs / 2));
  const idleMs = Math.max(1_000, silenceMs);
  return { wholeMs, idleMs, ceilingMs: Math.max(idleMs, wholeMs - MIN_LIST_MS), listMs: MIN_LIST_MS };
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
