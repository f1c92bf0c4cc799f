/** For an address that comes from outside and opens without a click on it: other kinds of links start programs. */
export function webAddress(url: unknown): string {
  const protocol = URL.parse(String(url))?.protocol;
  if (protocol !== 'https:' && protocol !== 'http:') throw new Error('The sign-in address is not a web address');
  return String(url);
}
