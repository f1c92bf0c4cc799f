/*
 * Runs real server processes against a fake model to check which child processes survive. The
 * first test kills a server outright and expects the next start to end what it left, using the
 * register folder, but to spare an unrelated process. The second lets agents start shell jobs and
 * expects a cancelled chat and a regular stop to end the plain ones, while a job under `nohup`
 * goes on.
 */
import { spawn } from 'node:child_process';
import { existsSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { RPC_CHANNELS as C } from '@velto/shared/protocol/channels';
import { startFakeAnthropic } from '@velto/test-kit/models/fake-anthropic-server';
import { startFakeOpenAi } from '@velto/test-kit/models/fake-openai-server';
import { seedConnection, startTestServer } from '@velto/test-kit/server-process';
import { makeTestHome } from '@velto/test-kit/test-home';
import { expect, onTestFinished, test } from 'vitest';
import { processIdentity } from './process-identity.ts';

/**
 * With `-e`, argv[1] is the first argument after the script, here the pid file. The timer keeps
 * the process alive for 90 seconds, whatever happens to its input.
 */
const STUBBORN_SERVER = 'fs.writeFileSync(process.argv[1], String(process.pid)); setTimeout(() => {}, 90_000)';

test('the next start ends the agents and sources of a killed server, and no stranger that got the number of one', async () => {
  const home = makeTestHome();
  const model = await startFakeAnthropic(() => ({ text: 'word '.repeat(50), stallAfter: 2 }));
  const stranger = spawn(process.execPath, ['-e', 'setInterval(() => {}, 1000)'], { stdio: 'ignore' });
  await seedConnection(home, model.url);
  let server = await startTestServer(home);
  onTestFinished(async () => {
    stranger.kill();
    await server.stop();
    await model.close();
    home.dispose();
  });
  const client = await server.connect();
  const [workspace] = (await client.invoke(C.workspaces.GET)) as { id: string }[];
  const pidFile = join(home.path, 'source.pid');
  // As behind "npx": the server is the child of what is started.
  const args = ['-c', '"$0" -e "$1" "$2"; exit', process.execPath, STUBBORN_SERVER, pidFile];
  // `sh -c` counts its further arguments from $0: the Node binary, the script, the pid file. The
  // trailing `exit` keeps the shell from replacing itself with its last command, so the source
  // stays a child of it.
  const mcp = { transport: 'stdio', command: 'sh', args };
  await client.invoke(C.sources.CREATE, workspace!.id, { name: 'Stubborn', mcp });
  // Not awaited, since the stubborn program never answers; the call only serves to start it, and
  // its failure is expected.
  client.invoke(C.sources.GET_MCP_TOOLS, workspace!.id, 'stubborn').catch(() => {});
  await expect.poll(() => existsSync(pidFile)).toBe(true);
  const { id } = (await client.invoke(C.sessions.CREATE, workspace!.id, { name: 'Named' })) as { id: string };
  await client.invoke(C.sessions.SEND_MESSAGE, id, 'Hello');
  // A streamed request proves that the agent is at work before the server is killed.
  await expect.poll(() => model.requests.some(({ body }) => body.stream)).toBe(true);
  client.destroy();
  await server.kill();

  const register = join(home.configDir, '.server.agents');
  // The register's file names are process ids; the source is known only from the file it wrote
  // itself.
  const agents = [...readdirSync(register), readFileSync(pidFile, 'utf8')].map(Number);
  const running = async () => (await Promise.all(agents.map(processIdentity))).filter(Boolean);
  // Had everything died with the server, the polls below would pass without proving anything.
  expect(await running()).not.toEqual([]);
  // A live process id with an identity that doesn't match: the entry has to go, the process has to
  // stay.
  writeFileSync(join(register, String(stranger.pid)), 'an agent of long ago');

  server = await startTestServer(home);
  await expect.poll(running).toEqual([]);
  await expect.poll(() => readdirSync(register)).toEqual([]);
  // Checked once the register is empty, as an entry is removed only after its process has been
  // dealt with.
  expect(await processIdentity(stranger.pid!)).toBeDefined();
});

test.each([
  ['anthropic', 'Bash', startFakeAnthropic],
  ['openai', 'bash', startFakeOpenAi],
] as const)(
  'what an agent (%s) sent to the background ends with a stop of its chat, or with a quit',
  { timeout: 180_000 },
  async (protocol, shell, startModel) => {
    const home = makeTestHome();
    const model = await startModel(() => ({ text: 'word '.repeat(50), stallAfter: 2 }));
    await seedConnection(home, model.url, protocol);
    const server = await startTestServer(home);
    const jobs: number[] = [];
    // Keeps the order in which the jobs were started, so each position in the expected arrays
    // stands for one job.
    const running = async () => (await Promise.all(jobs.map(processIdentity))).map(Boolean);
    onTestFinished(async () => {
      await server.stop();
      // The `nohup` job outlives even the server. Looking first avoids the error `process.kill`
      // throws for a process that is gone.
      for (const job of jobs) if (await processIdentity(job)) process.kill(job);
      await model.close();
      home.dispose();
    });
    const client = await server.connect();
    const [workspace] = (await client.invoke(C.workspaces.GET)) as { id: string }[];
    const streamed = () => model.requests.filter(({ body }) => body.stream).length;
    const startJobs = async (...programs: string[]) => {
      const options = { name: 'Named', permissionMode: 'allow-all' };
      const { id } = (await client.invoke(C.sessions.CREATE, workspace!.id, options)) as { id: string };
      const file = join(home.path, id);
      // `$!` is the id of the job just sent to the background, so the file lists the ids in the
      // order of the programs.
      const command = programs.map((program) => `${program} 90 >/dev/null 2>&1 & echo $! >> ${file}`).join('; ');
      const before = streamed();
      model.script({ tools: [{ name: shell, input: { command } }] });
      await client.invoke(C.sessions.SEND_MESSAGE, id, 'Start it');
      // One request is answered with the tool call and the next carries its result, so by then the
      // file has been written.
      await expect.poll(streamed).toBe(before + 2);
      jobs.push(...readFileSync(file, 'utf8').trim().split('\n').map(Number));
      return id;
    };
    const stopped = await startJobs('sleep', 'nohup sleep');
    await startJobs('sleep');
    await client.invoke(C.sessions.CANCEL, stopped, false);
    // The jobs are the `sleep` and the `nohup sleep` of the cancelled chat, then the `sleep` of
    // the other chat, which the cancel must not touch.
    await expect.poll(running).toEqual([false, true, true]);
    client.destroy();
    await server.stop();
    await expect.poll(running).toEqual([false, true, false]);
  },
);
