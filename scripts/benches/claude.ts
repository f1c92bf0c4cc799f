/*
 * Holds the same conversation through our agent and through the SDK alone, and reports each figure
 * with its ratio. Both stand behind `Speaker`, so one `measure` serves them: it times the first
 * text of several fresh starts, keeps the last speaker for the later turns and reads the memory
 * before closing it. Both talk to the server of one fixture, which has to stay up until the fourth
 * measurement is done.
 */
import { execFileSync } from 'node:child_process';
import { makeTestHome } from '@velto/test-kit/test-home';
import { median } from '../lib/measuring/median.ts';
import { type Speaker, speakAlone } from '../lib/measuring/speak-alone.ts';

const STARTS = 5;
const TURNS = 100;

interface Measured {
  starts: number[];
  laterText: number;
  megabytes: number;
}

/** What our agent costs on top of the vendor's SDK used alone on the same fake server. */
export default async function run(): Promise<string[]> {
  const home = makeTestHome();
  home.enter();
  try {
    // Loaded only now, since the configuration folder is fixed at the first import.
    const { runTurn, startClaudeFixture } = await import('@velto/shared/agent/claude/claude-fixture');
    const claude = await startClaudeFixture();
    let session = 0;
    const ours = (): Speaker => {
      // The counter gives each agent an id of its own: `bench-0` for the warm-up, then `bench-1`
      // to `bench-5`.
      const agent = claude.createAgent({}, { id: `bench-${session++}` });
      return {
        talk: (message, onFirstText) =>
          runTurn(agent, message, ({ type }) => void (type === 'text_delta' && onFirstText())),
        close: () => agent.destroy(),
      };
    };
    const alone = () => speakAlone(home, claude.fake.url);
    // The first of each only warms up what both share.
    await measure(alone, 1, 0);
    await measure(ours, 1, 0);
    const raw = await measure(alone, STARTS, TURNS);
    const own = await measure(ours, STARTS, TURNS);
    await claude.dispose();
    return [
      compare(
        `first text with the start of the executable (median of ${STARTS})`,
        'ms',
        median(own.starts),
        median(raw.starts),
      ),
      compare(`first text of a later turn (median of ${TURNS})`, 'ms', own.laterText, raw.laterText),
      compare(`memory of the executable after ${TURNS} turns`, 'MB', own.megabytes, raw.megabytes),
    ];
  } finally {
    home.dispose();
  }
}

const compare = (name: string, unit: string, ours: number, raw: number) =>
  `${name}: ${ours.toFixed(1)} ${unit}, ${(ours / raw).toFixed(2)} times the SDK alone (${raw.toFixed(1)} ${unit})`;

async function timeOfFirstText(speaker: Speaker, message: string): Promise<number> {
  const start = performance.now();
  let time = 0;
  // The callback can come many times, but `||=` keeps the first time. Waiting for the whole turn
  // keeps turns from overlapping; without any text the result is 0.
  await speaker.talk(message, () => {
    time ||= performance.now() - start;
  });
  return time;
}

async function measure(create: () => Speaker, starts: number, turns: number): Promise<Measured> {
  const firsts: number[] = [];
  for (let index = 1; index <= starts; index++) {
    const speaker = create();
    firsts.push(await timeOfFirstText(speaker, 'Hello'));
    // Only the last speaker is kept for later turns. With no turns it is closed too, and the zeros
    // below mean that nothing was measured.
    if (index < starts || turns === 0) {
      speaker.close();
      continue;
    }
    const later: number[] = [];
    for (let turn = 0; turn < turns; turn++) later.push(await timeOfFirstText(speaker, `Message ${turn}`));
    // The process has to be alive when its memory is read, so this comes before the close.
    const measured = { starts: firsts, laterText: median(later), megabytes: memoryOfNewestChild() };
    speaker.close();
    return measured;
  }
  return { starts: firsts, laterText: 0, megabytes: 0 };
}

/** Closed ones may still be ending. */
function memoryOfNewestChild(): number {
  // The trailing `=` signs leave out the column headings. The size comes in kilobytes: 204800
  // becomes 200 MB.
  const rows = execFileSync('ps', ['-A', '-o', 'pid=,ppid=,rss=,comm='], { encoding: 'utf8' }).trim().split('\n');
  const children = rows
    .map((line) => line.trim().split(/\s+/))
    .filter(([, parent, , command]) => Number(parent) === process.pid && command?.includes('claude'))
    .map(([pid, , kilobytes]) => ({ pid: Number(pid), megabytes: Number(kilobytes) / 1024 }));
  // The highest process id is taken for the newest; without a match the result is 0.
  return children.sort((a, b) => b.pid - a.pid)[0]?.megabytes ?? 0;
}
