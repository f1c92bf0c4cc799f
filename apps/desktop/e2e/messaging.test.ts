/*
 * Takes a Telegram bot through the session menu and the settings: token test, connection, pairing,
 * requests from strangers and disconnection. A fake Telegram in this process takes the place of
 * the service, and an environment variable points the application at it. The tests speak as its
 * users and look at what the bot sent them.
 */
import { FAKE_TELEGRAM_TOKEN, startFakeTelegram } from '@velto/test-kit/chat-platforms/fake-telegram';
import { afterAll, expect, test } from 'vitest';
import { button, said, setUpDesktop } from './support/index.ts';

/**
 * Ids of the two people who write to the bot. The settings show the second as 'Person 2'.
 */
const [OWNER, STRANGER] = [1, 2];
/**
 * Has to run before the desktop is set up, since the setup hands over its endpoint.
 */
const telegram = await startFakeTelegram();
afterAll(() => telegram.close());

// One bot from its token to its removal; each step goes on where the one before it ended.
const desktop = setUpDesktop({ env: { VELTO_MESSAGING_ENDPOINTS: JSON.stringify({ telegram: telegram.endpoint }) } });

const card = () => desktop.page.getByRole('group', { name: 'Telegram' });
const row = () => desktop.page.getByRole('option').filter({ hasText: 'A title' });

/**
 * Ends in the settings while no bot is connected, and in the pairing dialog once one is.
 */
async function chooseTelegramFromTheSessionMenu() {
  await row().click({ button: 'right' });
  await desktop.page.getByRole('menuitem', { name: 'Connect messaging' }).click();
  await desktop.page.getByRole('menuitem', { name: 'Telegram' }).click();
}

test('the session menu leads to the settings, where a bot is tested and connected', async () => {
  const { page } = desktop;
  await desktop.chat('Hello', 'Hello to you.');
  await chooseTelegramFromTheSessionMenu();
  await button(card(), 'Connect').click();

  const dialog = page.getByRole('dialog', { name: 'Connect Telegram', exact: true });
  await dialog.getByLabel('Bot token').fill('4711:not-the-token');
  await button(dialog, 'Test connection').click();
  await dialog.getByRole('alert').waitFor();
  // A token that failed its test must not be saveable.
  expect(await button(dialog, 'Save').isDisabled()).toBe(true);

  // The blanks around the token stand for a careless paste, which has to be accepted.
  await dialog.getByLabel('Bot token').fill(` ${FAKE_TELEGRAM_TOKEN} `);
  await button(dialog, 'Test connection').click();
  await button(dialog, 'Save').click();
  await dialog.waitFor({ state: 'detached' });
  await card().getByText('Valid bot: @fake_bot').waitFor();
});

test('a session is paired from its menu, and answers on the phone', async () => {
  const { page } = desktop;
  await page.goBack();
  await chooseTelegramFromTheSessionMenu();
  const dialog = page.getByRole('dialog', { name: 'Pair with Telegram' });
  // The dialog shows a command such as '/pair 123456', and the owner sends it to the bot word for
  // word. The dialog closes by itself when the code has arrived.
  telegram.say(OWNER, await dialog.getByText(/^\/pair \d{6}$/).innerText());
  await dialog.waitFor({ state: 'detached' });
  await row().getByText('Telegram').waitFor();

  // Queued before the owner writes, because the incoming message starts the model's turn at once.
  desktop.answer({ text: 'Greetings to your phone.' });
  telegram.say(OWNER, 'Written on the train');
  await said(page, 'Written on the train').waitFor();
  await expect.poll(() => telegram.received(OWNER).map(({ text }) => text)).toContain('Greetings to your phone.');
});

test('a stranger waits in the settings until allowed, and a chat and the bot are disconnected there', async () => {
  const { page } = desktop;
  await page.goForward();
  await card().getByText('1 person may use this bot').waitFor();
  // Writing to a closed bot makes the stranger a request. Allowing and then removing them leads
  // back to one person, the owner.
  telegram.say(STRANGER, '/new');
  await button(card(), 'Allow').click();
  await button(card(), `Remove Person ${STRANGER}`).click();
  await card().getByText('1 person may use this bot').waitFor();

  await button(card(), 'More').click();
  await page.getByRole('menuitem', { name: 'Open to anyone' }).click();
  await button(card(), 'Lock down').click();
  await card().getByText('1 person may use this bot').waitFor();
  // The bot is locked again, so the same message becomes a request once more and can be ignored
  // this time.
  telegram.say(STRANGER, '/new');
  await button(card(), 'Ignore').click();
  await card().getByText('Pending requests').waitFor({ state: 'detached' });

  // The first 'Disconnect' parts the paired chat from its session, while the one in the menu
  // further down removes the bot itself.
  await button(card(), 'Disconnect').click();
  await card().getByText('Direct message session').waitFor({ state: 'detached' });
  await button(card(), 'More').click();
  await page.getByRole('menuitem', { name: 'Disconnect', exact: true }).click();
  await card().getByText('Not connected').waitFor();
});
