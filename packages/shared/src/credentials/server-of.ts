/** The server that an address leads to: whoever answers there reads what is sent to any of its paths. */
export const serverOf = (address: string): string => URL.parse(address.trim())?.origin ?? address.trim();
