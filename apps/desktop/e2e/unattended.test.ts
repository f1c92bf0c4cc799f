import { createHmac } from 'node:crypto';
import { expect, test } from 'vitest';
import { setUpDesktop } from './support/index.ts';

const FLOW = `id: triage
title: Triage
description: Reads an issue and answers it
params: [{ name: title }]
steps:
  - { id: read, prompt: 'Read \${params.title}' }
  - id: answer
    inputs: { findings: { from: '\${steps.read.output}', summarize: true } }
    prompt: 'Answer with \${inputs.findings}'`;

const desktop = setUpDesktop();

const windowReady = () => desktop.page.getByRole('navigation').waitFor();
const requestsWith = (words: string) =>
  desktop.model.requests.filter(({ body }) => JSON.stringify(body.messages ?? '').includes(words));

test('a signed delivery to the shared server runs a flow once, which goes on after a crash', async () => {
  await windowReady();
  const { id, secret } = await desktop.page.evaluate(async (yaml) => {
    const { id } = (await desktopAPI.getWorkspaces())[0]!;
    const auth = { kind: 'hmac-sha256', header: 'x-signature' } as const;
    const action = { type: 'flow', flow: 'triage', params: { title: '$VELTO_TITLE' } } as const;
    await desktopAPI.setServerConfig({ enabled: true, port: 0 });
    await desktopAPI.saveFlow(id, { yaml });
    await desktopAPI.saveTrigger(id, { id: 'tracker', transport: 'webhook', auth });
    await desktopAPI.createAutomation(id, 'ExternalEvent', { actions: [action] });
    return { id, secret: await desktopAPI.rotateTriggerSecret(id, 'tracker') };
  }, FLOW);
  await desktop.restart();
  await windowReady();
  const { port } = await desktop.page.evaluate(() => desktopAPI.getServerStatus());
  const deliver = async (key: string, body = '{"title":"the crash"}') => {
    const headers = { 'x-signature': createHmac('sha256', key).update(body).digest('hex'), 'x-delivery-id': '1' };
    return (
      await fetch(`http://127.0.0.1:${port}/api/triggers/${id}/tracker`, { method: 'POST', headers, body })
    ).text();
  };
  const runs = () => desktop.page.evaluate((id) => desktopAPI.listFlowRuns(id, 'triage'), id);

  desktop.answer({ text: 'Long findings' }, { text: 'An answer that never ends', stallAfter: 1 });
  const answers = [await deliver('guess'), await deliver(secret), await deliver(secret)];
  expect(answers).toEqual(['not found', 'accepted', 'duplicate']);
  // The fake model says "A title" to whatever comes without tools.
  await expect.poll(() => requestsWith('Answer with A title')).not.toEqual([]);
  await desktop.restart('kill');
  await windowReady();

  const [run, ...others] = await runs();
  expect([run?.status, others]).toEqual(['interrupted', []]);
  await desktop.page.evaluate(([id, runId]) => desktopAPI.resumeFlow(id, 'triage', runId), [id, run!.runId] as const);
  await expect.poll(runs).toMatchObject([{ status: 'completed' }]);
  expect(requestsWith('Read the crash')).toHaveLength(1);
});
