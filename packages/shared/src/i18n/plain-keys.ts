/** Of these the English wording is for logs and programs: it names channels, sockets, milliseconds and codes. */
const PLAIN_KEYS: Record<string, string> = {
  'engine.messaging.notConnected': 'toast.messagingNotConfigured',
  'engine.messaging.refused': 'engine.messaging.invalidCredentials',
  'engine.messaging.refusedBySlack': 'engine.messaging.invalidCredentials',
  'engine.messaging.slackRefusedTest': 'engine.messaging.slackRefused',
  'engine.messaging.telegramRefused': 'engine.messaging.tokenRevoked',
  'engine.messaging.tooManyCodes': 'toast.messagingRateLimited',
  'engine.server.connectionClosed': 'transport.disconnected',
  'engine.server.connectionTimeout': 'transport.noAnswer',
  'engine.server.lostEarly': 'toast.serverUnreachable',
  'engine.server.notConnected': 'toast.serverUnreachable',
  'engine.server.notOffered': 'transport.notOffered',
  'engine.server.otherVersion': 'transport.protocolMismatch',
  'engine.server.ownWindows': 'transport.notOffered',
  'engine.server.requestTimeout': 'transport.noAnswer',
  'engine.server.socketError': 'transport.unreachableFor',
  'engine.server.unreachable': 'toast.serverUnreachable',
  'engine.server.waitTimeout': 'transport.noAnswer',
  'engine.signIn.declined': 'engine.signIn.cancelled',
  'engine.signIn.otherClient': 'engine.signIn.expired',
  'engine.signIn.unknownFlow': 'engine.signIn.expired',
  'engine.source.fetchFailed': 'toast.serverUnreachable',
  'engine.source.needsSignIn': 'sourceStatus.needsAuthDesc',
  'engine.source.untested': 'sourceStatus.untestedDesc',
};

/**
 * Looks up one step and returns an unlisted key as it is: 'engine.messaging.refused' gives
 * 'engine.messaging.invalidCredentials', while 'engine.flow.missing' stays. The result is not
 * looked up again, so an entry must name its final key. The caller checks that the original key
 * exists, not this one, and fills the new text with the original's values. A target therefore has
 * to be in the message tables and can use no placeholder that the original doesn't supply.
 */
export const plainKeyOf = (key: string): string => PLAIN_KEYS[key] ?? key;
