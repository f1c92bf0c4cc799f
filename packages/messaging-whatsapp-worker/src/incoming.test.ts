/*
 * Runs originOf over a table of message keys, each with the sender expected in self-chat mode and
 * then outside it; undefined means that the message is ignored.
 */
import { expect, it } from 'vitest';
import { newMessageId, originOf } from './incoming.ts';

const ME = '1@s.whatsapp.net';
const FRIEND = '2@s.whatsapp.net';
/**
 * Both ids carry device 7, which has to go before they can equal a chat such as 900@lid.
 */
const account = { id: '1:7@s.whatsapp.net', lid: '900:7@lid' };

it.each([
  ['a note to oneself', { remoteJid: ME, fromMe: true }, ME, ME],
  ['a note under the hidden id', { remoteJid: '900@lid', fromMe: true }, ME, ME],
  ['an answer of ours', { remoteJid: ME, fromMe: true, id: newMessageId() }, undefined, undefined],
  ['words to a friend', { remoteJid: FRIEND, fromMe: true }, undefined, undefined],
  ['words of a friend', { remoteJid: FRIEND }, undefined, FRIEND],
  ['words in a group', { remoteJid: '5@g.us', participant: '2:1@s.whatsapp.net' }, undefined, FRIEND],
  ['a status', { remoteJid: 'status@broadcast', participant: FRIEND }, undefined, undefined],
])('knows whether %s is meant for the gateway', (_, key, inSelfChatMode, otherwise) => {
  // A row's own id replaces 'A', as the spread comes last.
  const senderWith = (selfChatMode: boolean) => originOf({ key: { id: 'A', ...key } }, account, selfChatMode)?.senderId;
  expect([senderWith(true), senderWith(false)]).toEqual([inSelfChatMode, otherwise]);
});
