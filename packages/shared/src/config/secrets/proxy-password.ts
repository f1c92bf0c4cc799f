/** The user's name, then the password up to the last "@". Not left to `URL`: an address may lack its scheme. */
const LOGIN = /^((?:\s*\w+:\/\/|(?!\s*\w+:\/\/))[^:]*):.*@/;

export const PROXY_ADDRESSES = ['httpProxy', 'httpsProxy'] as const;
export type ProxyAddressKey = (typeof PROXY_ADDRESSES)[number];

export const withoutProxyPassword = (address: string): string => address.replace(LOGIN, '$1@');
