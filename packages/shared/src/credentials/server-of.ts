/** The server that an address leads to: whoever answers there reads what is sent to any of its paths. */
export const serverOf = (address: string): string => URL.parse(address.trim())?.origin ?? address.trim();

/** Whether a secret that was given for one server may go to the other: to the same, also when that now encrypts. */
export const mayReceive = (server: string, givenFor: string): boolean =>
  server === givenFor || server === givenFor.replace(/^http:/, 'https:');
